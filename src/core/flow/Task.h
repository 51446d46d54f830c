// Wraps a routine, so that other routines can wait for its end and read its result.
//
//   auto task = AsTask(LoadCompany(slug));        // a RoutineOf<CompanyPtr>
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

  // Runs the wrapped routine. Yield it to wait for the task, or start it on a component. It never throws: the task
  // stores the exception.
  Routine Run() const;
  // Does not wait, but rethrows the routine's exception, if there was one. Throws std::logic_error before the routine's
  // end.
  void Wait() const;
  void Cancel();  // the routine stops before its next step

  // Sets a callback for the end of the task. It is called before waiting routines resume. A task can have only one.
  Task& ContinueWith(std::function<void(const Task&)> continuation);
  bool HasContinuation() const;

 protected:
  struct State;
  const std::any& LastValue() const;
  static ILog& Log();
  void SetContinuation(std::function<void()> continuation);

  std::shared_ptr<State> _state;

 private:
  static Routine Drive(std::shared_ptr<State> state);
};

// Returns numbers and booleans as text. Of other values, such as texts and records, it returns only the type, because
// they may be private. The template below also returns enum values as text.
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

  // Returns the last yielded value. If there is no value, or only NextFrame, it returns null for pointer types, and
  // throws InvalidResult for other types.
  T Result() const {
    Log().LogTrace("Result start.");
    if (!IsCompleted()) throw std::logic_error("Coroutine should be completed before get result.");
    if (IsFaulted()) std::rethrow_exception(Exception());
    const std::any& value = LastValue();
    if (const T* typed = std::any_cast<T>(&value)) {
      if (Log().IsTraceEnabled()) Log().LogTrace(Format("Result end with value {0}.", DescribeForLog(*typed)));
      return *typed;
    }
    if (value.has_value() && !std::any_cast<NextFrame>(&value) && !std::any_cast<std::nullptr_t>(&value))
      throw InvalidResult(Format("Coroutine has incorrect result type, expected type is {0} but returned type is {1}",
                                 NameOfType(typeid(T)), NameOfType(value.type())));
    if constexpr (std::is_convertible_v<std::nullptr_t, T> && !std::is_convertible_v<T, std::string_view>) {
      Log().LogTrace("Result end with null.");
      return nullptr;
    } else {
      throw InvalidResult("Coroutine doesn't return result or result is null for value object.");
    }
  }

  Task& ContinueWith(std::function<void(const Task&)> continuation) {
    SetContinuation([continuation = std::move(continuation), weak = std::weak_ptr<State>(_state)] {
      if (auto state = weak.lock()) continuation(Task(std::move(state)));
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
