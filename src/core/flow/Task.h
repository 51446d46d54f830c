// Wraps a routine, so that other routines can wait for its end and read its result.
//
//   auto task = AsTask(LoadCompany(slug));        // LoadCompany() returns a RoutineOf<CompanyPtr>
//   co_yield task.Run();
//   CompanyPtr company = task.Result();           // rethrows what the routine threw
//
// Copies of a task refer to the same routine. Main thread only.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <typeinfo>

#include "Component.h"
#include "Describe.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

template <class T = void>
class Task;

// A task without a result, and the base class of all tasks.
template <>
class Task<void> {
 public:
  explicit Task(Routine routine);

  bool IsFaulted() const;
  bool IsCanceled() const;
  bool IsCompleted() const;
  std::exception_ptr Exception() const;

  // Returns a routine that runs the task. Yield this routine to wait for the task's end, or start it on a component. It
  // never throws: the task stores the exception of the wrapped routine.
  Routine Run() const;
  // Does not wait, in spite of its name. Rethrows the routine's exception if the routine has failed. Throws
  // std::logic_error if the routine has not ended.
  void Wait() const;
  void Cancel();  // the routine stops before its next step

  // Sets the task's only callback, which is called at the task's end, before the routines that wait for it resume.
  Task& ContinueWith(std::function<void(const Task&)> continuation);
  bool HasContinuation() const;

 protected:
  struct State;
  const std::any& LastValue() const;
  static ILog& Log();
  void SetContinuation(std::function<void()> continuation);

  std::shared_ptr<State> _state;

 private:
  static Routine RunRoutine(std::shared_ptr<State> state);
};

// Describes a value for the log. Numbers and booleans are returned as text. For texts, records and other values, which
// may be private, returns only the name of the type. The template below also returns enum values as text.
std::string DescribeForLog(const std::any& value);
std::string NameOfType(const std::type_info& type);
template <class T>
std::string DescribeForLog(const T& value) {
  if constexpr (std::is_arithmetic_v<T> || DescribedEnum<T>)
    return Format("{0}", value);
  else
    return NameOfType(typeid(T));
}

template <class T>
class Task : public Task<void> {
 public:
  explicit Task(RoutineOf<T> routine) : Task<void>(std::move(routine)) {}

  // Returns the last value that the routine has yielded, or rethrows the routine's exception. If the last value is
  // missing, null or NextFrame, returns null for pointer types, and throws InvalidResult for other types.
  T Result() const {
    Log().LogTrace("Result start.");
    if (!IsCompleted()) throw std::logic_error("Coroutine should be completed before get result.");
    if (IsFaulted()) std::rethrow_exception(Exception());
    const std::any& lastValue = LastValue();
    if (const T* typedValue = std::any_cast<T>(&lastValue)) {
      if (Log().IsTraceEnabled()) Log().LogTrace(Format("Result end with value {0}.", DescribeForLog(*typedValue)));
      return *typedValue;
    }
    if (lastValue.has_value() && !std::any_cast<NextFrame>(&lastValue) && !std::any_cast<std::nullptr_t>(&lastValue))
      throw InvalidResult(Format("Coroutine has incorrect result type, expected type is {0} but returned type is {1}",
                                 NameOfType(typeid(T)), NameOfType(lastValue.type())));
    if constexpr (std::is_convertible_v<std::nullptr_t, T> && !std::is_convertible_v<T, std::string_view>) {
      Log().LogTrace("Result end with null.");
      return nullptr;
    } else {
      throw InvalidResult("Coroutine doesn't return result or result is null for value object.");
    }
  }

  Task& ContinueWith(std::function<void(const Task&)> continuation) {
    SetContinuation([continuation = std::move(continuation), weakState = std::weak_ptr<State>(_state)] {
      if (auto state = weakState.lock()) continuation(Task(std::move(state)));
    });
    return *this;
  }

  class InvalidResult : public std::logic_error {
   public:
    using std::logic_error::logic_error;
  };

 private:
  explicit Task(std::shared_ptr<State> state) : Task<void>(Routine()) { _state = std::move(state); }
};

inline Task<> AsTask(Routine routine) { return Task<>(std::move(routine)); }
template <class T>
Task<T> AsTask(RoutineOf<T> routine) {
  return Task<T>(std::move(routine));
}
// Deleted, because a Routine does not declare the type of its result: use RoutineOf<T>.
template <class T>
Task<T> AsTask(Routine routine) = delete;

// Starts a task without waiting for its end.
inline RoutineHandle RunCoroutine(const Task<>& task, Component& owner) { return owner.StartRoutine(task.Run()); }

}  // namespace plom
