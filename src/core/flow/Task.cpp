#include "Task.h"

#include "EngineLog.h"
#include "LogManager.h"

namespace plom {

struct Task<void>::State {
  plom::Routine Routine;
  bool IsFaulted = false;
  bool IsCanceled = false;
  bool IsCompleted = false;
  std::exception_ptr Exception;
  std::function<void()> Continuation;

  void Complete() {
    IsCompleted = true;
    if (!Continuation) return;
    try {
      Continuation();
    } catch (...) {
      WriteException(std::current_exception());
    }
  }
};

namespace {

// Returns the yielded value if it is an instruction to wait, such as Seconds. Returns NextFrame for other values.
std::any WaitInstructionOf(const std::any& value) {
  const bool isWaitInstruction = std::any_cast<Seconds>(&value) || std::any_cast<EndOfFrame>(&value) ||
                                 std::any_cast<Until>(&value) || std::any_cast<Operation>(&value) ||
                                 std::any_cast<Routine>(&value);
  return isWaitInstruction ? value : std::any(NextFrame{});
}

template <class... Numbers>
bool FormatNumber(const std::any& value, std::string& text) {
  return ((std::any_cast<Numbers>(&value) ? (text = Format("{0}", *std::any_cast<Numbers>(&value)), true) : false) ||
          ...);
}

}  // namespace

std::string NameOfType(const std::type_info& type) { return LogManager::SimpleTypeName(type); }

std::string DescribeForLog(const std::any& value) {
  if (!value.has_value()) return {};
  std::string text;
  if (FormatNumber<bool, int, unsigned, long, unsigned long, long long, unsigned long long, float, double>(value, text))
    return text;
  return NameOfType(value.type());
}

Task<void>::Task(Routine routine) : _state(std::make_shared<State>()) { _state->Routine = std::move(routine); }

ILog& Task<void>::Log() {
  static const LogPtr log = LogManager::GetLogger("Task");
  return *log;
}

bool Task<void>::IsFaulted() const { return _state->IsFaulted; }
bool Task<void>::IsCanceled() const { return _state->IsCanceled; }
bool Task<void>::IsCompleted() const { return _state->IsCompleted; }
std::exception_ptr Task<void>::Exception() const { return _state->Exception; }
const std::any& Task<void>::LastValue() const { return _state->Routine.LastValue(); }
Routine Task<void>::Run() const { return RunRoutine(_state); }
void Task<void>::Cancel() { _state->IsCanceled = true; }

Routine Task<void>::RunRoutine(std::shared_ptr<State> state) {
  Log().LogTrace("Run start.");
  std::exception_ptr innerRoutineException;  // exception of a routine that the wrapped routine waits for
  while (true) {
    bool hasYielded = false;
    try {
      if (state->IsCanceled)
        Log().LogTrace("Task is cancelled exception.");
      else
        hasYielded = state->Routine.Step(std::exchange(innerRoutineException, nullptr));
    } catch (...) {
      Log().LogTrace("Run exception.");
      state->Exception = std::current_exception();
      state->IsFaulted = true;
    }
    if (!hasYielded) break;
    try {
      co_yield WaitInstructionOf(state->Routine.LastValue());
    } catch (...) {
      innerRoutineException = std::current_exception();
    }
  }
  if (!state->IsFaulted && !state->IsCanceled && Log().IsTraceEnabled())
    Log().LogTrace(Format("Run end with value type {0}.", DescribeForLog(state->Routine.LastValue())));
  state->Complete();
}

void Task<void>::Wait() const {
  if (!IsCompleted()) throw std::logic_error("Coroutine should be completed before wait call.");
  if (IsFaulted()) std::rethrow_exception(Exception());
}

Task<>& Task<void>::ContinueWith(std::function<void(const Task<>&)> continuation) {
  SetContinuation([continuation = std::move(continuation), weakState = std::weak_ptr<State>(_state)] {
    Task task{Routine()};
    task._state = weakState.lock();
    if (task._state) continuation(task);
  });
  return *this;
}

bool Task<void>::HasContinuation() const { return static_cast<bool>(_state->Continuation); }

void Task<void>::SetContinuation(std::function<void()> continuation) {
  if (HasContinuation()) throw std::logic_error("Continuation action already set.");
  _state->Continuation = std::move(continuation);
}

}  // namespace plom
