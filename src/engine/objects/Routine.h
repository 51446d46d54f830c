// Work that is spread over frames: a coroutine that yields what it waits for.
//
//   Routine Blink(Ref<Lamp> lamp) {
//     while (true) {
//       lamp->Toggle();
//       co_yield Seconds{0.5};
//     }
//   }
//
// A routine is a value until a component starts it (Component::StartRoutine); until then its holder may step it. Coroutine
// lambdas capture nothing: pass arguments.
#pragma once

#include <any>
#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <typeinfo>
#include <utility>

#include "Jobs.h"

namespace plom {

class Routine;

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

class Routine {
 public:
  struct promise_type;

  Routine() = default;  // none

  // Runs to the next yield and tells whether there was one. Throws what the routine throws; after that it has ended.
  bool Step();
  bool HasEnded() const;

  // What was yielded last; it survives the end. Empty before the first yield.
  const std::any& Current() const;

  explicit operator bool() const { return _state != nullptr; }
  friend bool operator==(const Routine&, const Routine&) = default;

 private:
  struct State;  // the coroutine's frame and its last value, shared by all copies
  explicit Routine(std::shared_ptr<State> state) : _state(std::move(state)) {}

  std::shared_ptr<State> _state;
};

struct Routine::State {
  explicit State(std::coroutine_handle<promise_type> coroutine) : Coroutine(coroutine) {}
  ~State() { Coroutine.destroy(); }
  State(const State&) = delete;

  std::coroutine_handle<promise_type> Coroutine;
};

struct Routine::promise_type {
  std::any Current;
  std::exception_ptr Failure;

  Routine get_return_object() {
    return Routine(std::make_shared<State>(std::coroutine_handle<promise_type>::from_promise(*this)));
  }
  std::suspend_always initial_suspend() noexcept { return {}; }
  std::suspend_always final_suspend() noexcept { return {}; }
  void unhandled_exception() { Failure = std::current_exception(); }
  void return_void() {}

  template <class Value>
  std::suspend_always yield_value(Value&& value) {
    using Plain = std::remove_cvref_t<Value>;
    if constexpr (std::is_same_v<Plain, std::any>)
      Current = std::forward<Value>(value);
    else if constexpr (std::is_convertible_v<Plain, Operation> && !std::is_same_v<Plain, std::nullptr_t>)
      Current = Operation(std::forward<Value>(value));
    else
      Current.emplace<Plain>(std::forward<Value>(value));
    return {};
  }
  // Waiting is spelled co_yield.
  void await_transform() = delete;
};

}  // namespace plom
