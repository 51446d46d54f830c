// A routine whose end can be waited for: it remembers success, failure or cancellation and the value yielded last.
//
//   auto task = AsTask(LoadCompany(slug));        // a RoutineOf<CompanyPtr>
//   co_yield task.Run();
//   CompanyPtr company = task.Result();   // rethrows what the routine threw
//
// A Task is a handle: copies mean the same task. Main thread only.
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

// What all tasks share, whatever their result.
template <>
class Task<void> {
 public:
  explicit Task(Routine routine);

  bool IsFaulted() const;
  bool IsCanceled() const;
  bool IsCompleted() const;
  std::exception_ptr Exception() const;

  // The driver: yield it to wait for the task, or start it on a component. It never fails itself.
  Routine Run() const;
  // Rethrows a failure; std::logic_error before the end.
  void Wait() const;
  void Cancel();  // noticed at the next step

  // One continuation, called with the task when it has ended, before whoever waits goes on.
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

// How a value may appear in the log: numbers, booleans and enum names; of texts and records only the type.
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

  // The value yielded last. None, or a mere NextFrame, is a null pointer for pointers, an error for values.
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
// What a routine yields stands in its type, not here.
template <class T>
Task<T> AsTask(Routine routine) = delete;

// Starts a task for its effect or its continuation.
inline RoutineHandle RunCoroutine(const Task<>& task, Component& owner) { return owner.StartRoutine(task.Run()); }

}  // namespace plom
