// A routine is a coroutine that runs in steps, over several frames. It yields what it waits for.
//
//   Routine Blink(Ref<Lamp> lamp) {
//     for (; lamp; lamp->Toggle()) co_yield Seconds{0.5};
//   }
//
// - Component::StartRoutine starts a routine. A routine that is not started can be run with Step().
// - A routine that yields another routine resumes when the yielded routine has ended. Exceptions of the yielded routine
//   are thrown at the co_yield.
// - The last yielded value is the routine's result. Yielding a result does not end the routine: use co_return.
// - The result of a yielded routine is not passed on. To pass it on, read it with LastValue() and yield it.
// - Coroutine lambdas must not capture anything: pass arguments.
// - GCC 12 destroys an aggregate or a capturing lambda twice if it is created inside a co_yield: store it in a variable
//   first.
#pragma once

#include <any>
#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "Jobs.h"

namespace plom {

// What a routine can wait for, besides other routines. After it has yielded any other value, such as a result, the
// routine resumes in the next frame.
struct NextFrame {};
struct Seconds {
  double Value;
};
struct EndOfFrame {};
struct Until {
  std::function<bool()> Condition;  // checked in each frame
};
using Operation = std::shared_ptr<AsyncOperation>;  // such as a request or a job
template <class T>
concept IsOperation = std::is_convertible_v<T, Operation> && !std::is_same_v<T, std::nullptr_t>;

struct StartedRoutine;

class Routine {
 public:
  struct promise_type;

  Routine() = default;  // empty

  // Runs the routine to its next co_yield and returns true, or to its end and returns false. Rethrows an exception that
  // ends the routine. If exceptionToThrow is given, it is thrown inside the routine, at the co_yield where the routine
  // waits.
  bool Step(std::exception_ptr exceptionToThrow = nullptr);
  bool HasEnded() const;

  // Returns the last yielded value, also after the routine's end. Empty before the first co_yield.
  const std::any& LastValue() const;

  explicit operator bool() const { return _state != nullptr; }
  friend bool operator==(const Routine&, const Routine&) = default;

 private:
  friend class RoutineScheduler;
  struct State;  // the coroutine and its last value, shared by all copies
  explicit Routine(std::shared_ptr<State> state) : _state(std::move(state)) {}
  void FreeCoroutine();  // frees the coroutine, but keeps its last value unless this is a routine

  std::shared_ptr<State> _state;
};

struct Routine::State {
  State(std::coroutine_handle<> coroutine, promise_type& promise) : Coroutine(coroutine), Promise(promise) {}
  ~State() { DestroyCoroutineFrame(); }
  State(const State&) = delete;
  void DestroyCoroutineFrame() {
    if (Coroutine) std::exchange(Coroutine, nullptr).destroy();
  }

  std::coroutine_handle<> Coroutine;  // null after DestroyCoroutineFrame()
  promise_type& Promise;              // part of the coroutine's frame: invalid after DestroyCoroutineFrame()
  std::any LastValue;
  bool IsStarted = false;  // true while this routine is in the stack of a StartedRoutine
  std::vector<std::shared_ptr<StartedRoutine>> WaitingRoutines;  // started routines that wait for the end of this one
};

struct Routine::promise_type {
  promise_type() = default;  // without this line, the coroutine's arguments would initialise the members
  State* RoutineState = nullptr;
  std::exception_ptr ThrownException;   // the exception that has ended the routine; Step() rethrows it
  std::exception_ptr ExceptionToThrow;  // is thrown inside the routine when it resumes

  struct YieldAwaiter {
    promise_type& Promise;
    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<>) const noexcept {}
    void await_resume() const {
      if (Promise.ExceptionToThrow) std::rethrow_exception(std::exchange(Promise.ExceptionToThrow, nullptr));
    }
  };

  Routine get_return_object() { return CreateRoutine(std::coroutine_handle<promise_type>::from_promise(*this)); }
  Routine CreateRoutine(std::coroutine_handle<> coroutine) {
    auto sharedState = std::make_shared<State>(coroutine, *this);
    RoutineState = sharedState.get();
    return Routine(std::move(sharedState));
  }
  std::suspend_always initial_suspend() noexcept { return {}; }
  std::suspend_always final_suspend() noexcept { return {}; }
  void unhandled_exception() { ThrownException = std::current_exception(); }
  void return_void() {}

  template <class Value>
  YieldAwaiter yield_value(Value&& value) {
    using Decayed = std::remove_cvref_t<Value>;
    std::any& lastValue = RoutineState->LastValue;
    if constexpr (std::is_same_v<Decayed, std::any>)
      lastValue = std::forward<Value>(value);
    else if constexpr (std::is_convertible_v<Decayed, Routine>)
      lastValue = Routine(std::forward<Value>(value));
    else if constexpr (IsOperation<Decayed>)
      lastValue = Operation(std::forward<Value>(value));
    else
      lastValue.emplace<Decayed>(std::forward<Value>(value));
    return {*this};
  }
  // Routines wait with co_yield. This declaration makes each co_await a compile error.
  void await_transform() = delete;
};

// A routine whose result, the last yielded value, has type T.
template <class T>
class RoutineOf : public Routine {
 public:
  RoutineOf() = default;
  RoutineOf(Routine routine) : Routine(std::move(routine)) {}
  template <class Other>
  RoutineOf(RoutineOf<Other>) = delete;

  struct promise_type;
};

// True for the types that a RoutineOf<T> may yield: its result T, and everything that a routine can wait for. std::any
// is allowed, too, so that a routine can pass on the LastValue() of another routine.
template <class Value, class T>
concept IsAllowedYield = std::is_same_v<Value, T> || std::is_same_v<Value, NextFrame> ||
    std::is_same_v<Value, Seconds> || std::is_same_v<Value, EndOfFrame> || std::is_same_v<Value, Until> ||
    IsOperation<Value> || std::is_convertible_v<Value, Routine> || std::is_same_v<Value, std::any>;

template <class T>
struct RoutineOf<T>::promise_type : Routine::promise_type {
  promise_type() = default;  // without this line, the coroutine's arguments would initialise the members
  Routine get_return_object() { return CreateRoutine(std::coroutine_handle<promise_type>::from_promise(*this)); }

  template <class Value>
  YieldAwaiter yield_value(Value&& value) {
    static_assert(IsAllowedYield<std::remove_cvref_t<Value>, T>, "The result has to be of exactly the routine's type.");
    return Routine::promise_type::yield_value(std::forward<Value>(value));
  }
};

}  // namespace plom
