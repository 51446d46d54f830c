// A routine is a coroutine that runs in steps, over several frames. It yields what it waits for.
//
//   Routine Blink(Ref<Lamp> lamp) {
//     for (; lamp; lamp->Toggle()) co_yield Seconds{0.5};
//   }
//
// - Component::StartRoutine starts it. A routine that is not started can be run with Step().
// - If it yields another routine, it resumes when the other one has finished. An exception of that one is thrown at the
//   co_yield. The result of the other one is not passed on: yield it yourself.
// - The last yielded value is the routine's result. Yielding a result does not end the routine: use co_return.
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

// What a routine can wait for. After any other yielded value, such as a result, it resumes in the next frame.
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

  // Runs to the next co_yield. Returns false if the routine has finished instead. Rethrows exceptions of the routine,
  // which has then finished. A given failure is thrown inside the routine, at the co_yield where it waits.
  bool Step(std::exception_ptr failure = nullptr);
  bool HasEnded() const;

  // The value that was yielded last, also after the end. Empty before the first co_yield.
  const std::any& Current() const;

  explicit operator bool() const { return _state != nullptr; }
  friend bool operator==(const Routine&, const Routine&) = default;

 private:
  friend class RoutineScheduler;
  struct State;  // the coroutine and its last value, shared by all copies
  explicit Routine(std::shared_ptr<State> state) : _state(std::move(state)) {}
  void FreeCoroutine();  // frees the coroutine and keeps its last value

  std::shared_ptr<State> _state;
};

struct Routine::State {
  State(std::coroutine_handle<> coroutine, promise_type& promise) : Coroutine(coroutine), Promise(promise) {}
  ~State() { FreeFrame(); }
  State(const State&) = delete;
  void FreeFrame() {
    if (Coroutine) std::exchange(Coroutine, nullptr).destroy();
  }

  std::coroutine_handle<> Coroutine;  // null after FreeFrame()
  promise_type& Promise;              // part of the coroutine's frame: invalid after FreeFrame()
  std::any Current;
  bool IsStarted = false;                                // true when RoutineScheduler has started it
  std::vector<std::shared_ptr<StartedRoutine>> Waiting;  // started routines that wait for the end of this one
};

struct Routine::promise_type {
  promise_type() = default;  // without this constructor, the coroutine's arguments would initialise the members
  State* Owner = nullptr;
  std::exception_ptr Failure;   // thrown by the routine
  std::exception_ptr Incoming;  // is thrown inside the routine when it resumes

  struct Yield {
    promise_type& Promise;
    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<>) const noexcept {}
    void await_resume() const {
      if (Promise.Incoming) std::rethrow_exception(std::exchange(Promise.Incoming, nullptr));
    }
  };

  Routine get_return_object() { return CreateRoutine(std::coroutine_handle<promise_type>::from_promise(*this)); }
  Routine CreateRoutine(std::coroutine_handle<> coroutine) {
    auto state = std::make_shared<State>(coroutine, *this);
    Owner = state.get();
    return Routine(std::move(state));
  }
  std::suspend_always initial_suspend() noexcept { return {}; }
  std::suspend_always final_suspend() noexcept { return {}; }
  void unhandled_exception() { Failure = std::current_exception(); }
  void return_void() {}

  template <class Value>
  Yield yield_value(Value&& value) {
    using Decayed = std::remove_cvref_t<Value>;
    std::any& current = Owner->Current;
    if constexpr (std::is_same_v<Decayed, std::any>)
      current = std::forward<Value>(value);
    else if constexpr (std::is_convertible_v<Decayed, Routine>)
      current = Routine(std::forward<Value>(value));
    else if constexpr (IsOperation<Decayed>)
      current = Operation(std::forward<Value>(value));
    else
      current.emplace<Decayed>(std::forward<Value>(value));
    return {*this};
  }
  // Routines wait by co_yield: co_await does not compile.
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

// The types that a RoutineOf<T> may yield: its result T, and everything that it can wait for. If it runs another
// routine by Step(), it can also pass on the values of that routine, which have the type std::any.
template <class Value, class T>
concept IsYieldOf = std::is_same_v<Value, T> || std::is_same_v<Value, NextFrame> || std::is_same_v<Value, Seconds> ||
    std::is_same_v<Value, EndOfFrame> || std::is_same_v<Value, Until> || IsOperation<Value> ||
    std::is_convertible_v<Value, Routine> || std::is_same_v<Value, std::any>;

template <class T>
struct RoutineOf<T>::promise_type : Routine::promise_type {
  promise_type() = default;  // necessary for the same reason as in Routine::promise_type
  Routine get_return_object() { return CreateRoutine(std::coroutine_handle<promise_type>::from_promise(*this)); }

  template <class Value>
  Yield yield_value(Value&& value) {
    static_assert(IsYieldOf<std::remove_cvref_t<Value>, T>, "The result has to be of exactly the routine's type.");
    return Routine::promise_type::yield_value(std::forward<Value>(value));
  }
};

}  // namespace plom
