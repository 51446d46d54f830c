// Work that is spread over frames: a coroutine that yields what it waits for.
//
//   Routine Blink(Ref<Lamp> lamp) {
//     for (; lamp; lamp->Toggle()) co_yield Seconds{0.5};
//   }
//
// A routine is a value until a component starts it (Component::StartRoutine); until then its holder may step it.
// Yielding another routine runs that one to its end first, or waits for it when it has been started elsewhere; what it
// throws is thrown at the yield. Its result is not handed on: yield that yourself.
// A result that is yielded does not end the routine: co_return does, and what was yielded last counts.
// Coroutine lambdas capture nothing: pass arguments. GCC 12 destroys an aggregate, or a lambda that captures, twice if
// it is built inside a co_yield: give it a name first.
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

// What a routine can wait for. Any other yielded value, results included, waits for the next frame.
struct NextFrame {};
struct Seconds {
  double Value;
};
struct EndOfFrame {};
struct Until {
  std::function<bool()> Condition;  // polled every frame
};
using Operation = std::shared_ptr<AsyncOperation>;  // a request, a job
template <class T>
concept IsOperation = std::is_convertible_v<T, Operation> && !std::is_same_v<T, std::nullptr_t>;

struct StartedRoutine;

class Routine {
 public:
  struct promise_type;

  Routine() = default;  // none

  // Runs to the next yield and tells whether there was one. Throws what the routine throws; after that it has ended.
  // A failure that is given arrives in the routine at the yield where it waits.
  bool Step(std::exception_ptr failure = nullptr);
  bool HasEnded() const;

  // What was yielded last; it survives the end. Empty before the first yield.
  const std::any& Current() const;

  explicit operator bool() const { return _state != nullptr; }
  friend bool operator==(const Routine&, const Routine&) = default;

 private:
  friend class RoutineScheduler;
  struct State;  // the coroutine's frame and its last value, shared by all copies
  explicit Routine(std::shared_ptr<State> state) : _state(std::move(state)) {}
  void Retire();  // it will not be stepped again: only its last value stays

  std::shared_ptr<State> _state;
};

struct Routine::State {
  State(std::coroutine_handle<> coroutine, promise_type& promise) : Coroutine(coroutine), Promise(promise) {}
  ~State() { FreeFrame(); }
  State(const State&) = delete;
  void FreeFrame() {
    if (Coroutine) std::exchange(Coroutine, nullptr).destroy();
  }

  std::coroutine_handle<> Coroutine;  // none once its frame is free
  promise_type& Promise;              // lies in that frame
  std::any Current;
  bool IsStarted = false;                                // the scheduler steps it
  std::vector<std::shared_ptr<StartedRoutine>> Waiting;  // started by others, until this one ends
};

struct Routine::promise_type {
  promise_type() = default;  // no aggregate: the coroutine's arguments would become its members
  State* Owner = nullptr;
  std::exception_ptr Failure;   // thrown by the routine
  std::exception_ptr Incoming;  // to be thrown into it

  struct Yield {
    promise_type& Promise;
    bool await_ready() const noexcept { return false; }
    void await_suspend(std::coroutine_handle<>) const noexcept {}
    void await_resume() const {
      if (Promise.Incoming) std::rethrow_exception(std::exchange(Promise.Incoming, nullptr));
    }
  };

  Routine get_return_object() { return Begin(std::coroutine_handle<promise_type>::from_promise(*this)); }
  Routine Begin(std::coroutine_handle<> coroutine) {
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
    using Plain = std::remove_cvref_t<Value>;
    std::any& current = Owner->Current;
    if constexpr (std::is_same_v<Plain, std::any>)
      current = std::forward<Value>(value);
    else if constexpr (std::is_convertible_v<Plain, Routine>)
      current = Routine(std::forward<Value>(value));
    else if constexpr (IsOperation<Plain>)
      current = Operation(std::forward<Value>(value));
    else
      current.emplace<Plain>(std::forward<Value>(value));
    return {*this};
  }
  // Waiting is spelled co_yield.
  void await_transform() = delete;
};

// A routine whose last yielded value is its result, of that type.
template <class T>
class RoutineOf : public Routine {
 public:
  RoutineOf() = default;
  RoutineOf(Routine routine) : Routine(std::move(routine)) {}
  template <class Other>
  RoutineOf(RoutineOf<Other>) = delete;

  struct promise_type;
};

// What a RoutineOf<T> yields: its result, or what it waits for, also in the name of a routine that it steps itself.
template <class Value, class T>
concept IsYieldOf = std::is_same_v<Value, T> || std::is_same_v<Value, NextFrame> || std::is_same_v<Value, Seconds> ||
    std::is_same_v<Value, EndOfFrame> || std::is_same_v<Value, Until> || IsOperation<Value> ||
    std::is_convertible_v<Value, Routine> || std::is_same_v<Value, std::any>;

template <class T>
struct RoutineOf<T>::promise_type : Routine::promise_type {
  promise_type() = default;  // no aggregate either
  Routine get_return_object() { return Begin(std::coroutine_handle<promise_type>::from_promise(*this)); }

  template <class Value>
  Yield yield_value(Value&& value) {
    static_assert(IsYieldOf<std::remove_cvref_t<Value>, T>, "The result has to be of exactly the routine's type.");
    return Routine::promise_type::yield_value(std::forward<Value>(value));
  }
};

}  // namespace plom
