#include "Routine.h"

namespace plom {

bool Routine::Step(std::exception_ptr failure) {
  if (HasEnded()) return false;
  const auto keep = _state;  // the step may drop the last other copy
  auto& promise = keep->Coroutine.promise();
  promise.Incoming = std::move(failure);
  keep->Coroutine.resume();
  if (promise.Failure) std::rethrow_exception(std::exchange(promise.Failure, nullptr));
  return !keep->Coroutine.done();
}

bool Routine::HasEnded() const { return !_state || _state->Coroutine.done(); }

const std::any& Routine::Current() const {
  static const std::any NONE;
  return _state ? _state->Coroutine.promise().Current : NONE;
}

void Routine::ForgetNested() {
  std::any& current = _state->Coroutine.promise().Current;
  if (std::any_cast<Routine>(&current)) current = Routine();
}

}  // namespace plom
