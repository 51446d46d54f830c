#include "Routine.h"

namespace plom {

bool Routine::Step(std::exception_ptr failure) {
  if (HasEnded()) return false;
  const auto keep = _state;  // the step may drop the last other copy
  auto& promise = keep->Promise;
  promise.Incoming = std::move(failure);
  keep->Coroutine.resume();
  if (promise.Failure) std::rethrow_exception(std::exchange(promise.Failure, nullptr));
  return !keep->Coroutine.done();
}

bool Routine::HasEnded() const { return !_state || !_state->Coroutine || _state->Coroutine.done(); }

const std::any& Routine::Current() const {
  static const std::any NONE;
  return _state ? _state->Current : NONE;
}

// It lets go of the routine that it waited for last, so that a long chain of them is not freed recursively.
void Routine::Retire() {
  _state->IsStarted = false;
  _state->FreeFrame();
  if (std::any_cast<Routine>(&_state->Current)) _state->Current = Routine();
}

}  // namespace plom
