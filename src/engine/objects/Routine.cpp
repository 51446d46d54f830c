#include "Routine.h"

namespace plom {

bool Routine::Step(std::exception_ptr exceptionToThrow) {
  if (HasEnded()) return false;
  const auto sharedState = _state;  // keeps the coroutine alive: the step may destroy all other copies of this routine
  auto& promise = sharedState->Promise;
  promise.ExceptionToThrow = std::move(exceptionToThrow);
  sharedState->Coroutine.resume();
  if (promise.ThrownException) std::rethrow_exception(std::exchange(promise.ThrownException, nullptr));
  return !sharedState->Coroutine.done();
}

bool Routine::HasEnded() const { return !_state || !_state->Coroutine || _state->Coroutine.done(); }

const std::any& Routine::LastValue() const {
  static const std::any EMPTY_VALUE;
  return _state ? _state->LastValue : EMPTY_VALUE;
}

// If the last yielded value is a routine, releases this value, too. Otherwise, a long chain of routines would be
// freed by recursion, which would overflow the thread's stack.
void Routine::FreeCoroutine() {
  _state->IsStarted = false;
  _state->DestroyCoroutineFrame();
  if (std::any_cast<Routine>(&_state->LastValue)) _state->LastValue = Routine();
}

}  // namespace plom
