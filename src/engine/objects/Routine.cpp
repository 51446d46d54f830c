#include "Routine.h"

namespace plom {

bool Routine::Step(std::exception_ptr failure) {
  if (HasEnded()) return false;
  const auto state = _state;  // keeps the coroutine alive: the step may destroy the last other copy
  auto& promise = state->Promise;
  promise.Incoming = std::move(failure);
  state->Coroutine.resume();
  if (promise.Failure) std::rethrow_exception(std::exchange(promise.Failure, nullptr));
  return !state->Coroutine.done();
}

bool Routine::HasEnded() const { return !_state || !_state->Coroutine || _state->Coroutine.done(); }

const std::any& Routine::Current() const {
  static const std::any EMPTY;
  return _state ? _state->Current : EMPTY;
}

// Also releases the routine that the coroutine yielded last. Otherwise, long chains would be freed by recursion.
void Routine::FreeCoroutine() {
  _state->IsStarted = false;
  _state->FreeFrame();
  if (std::any_cast<Routine>(&_state->Current)) _state->Current = Routine();
}

}  // namespace plom
