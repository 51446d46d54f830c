// Awaitable operations with cancellation, for work that is no routine of a component.
//
//   Async<std::string> Fetch(std::string url, std::stop_token stop) {
//     const auto call = SendHttp({.Url = url});
//     co_await Done(call, stop);             // goes on on the main thread
//     co_return call->Response().Body;
//   }
//
// It starts at once and runs up to its first wait. It goes on when nobody keeps it. A routine may yield it to wait for
// it.
#pragma once

#include <coroutine>
#include <exception>
#include <functional>
#include <memory>
#include <stdexcept>
#include <stop_token>

#include "Clock.h"
#include "Jobs.h"
#include "MainThread.h"

namespace plom {

class OperationCancelled : public std::runtime_error {
 public:
  OperationCancelled() : std::runtime_error("The operation was cancelled.") {}
};

template <class T = Nothing>
class Async {
 public:
  struct promise_type {
    promise_type() = default;  // no aggregate: the coroutine's arguments would become its members
    std::shared_ptr<Job<T>> Outcome = std::make_shared<Job<T>>();

    Async get_return_object() { return Async(Outcome); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception() { Outcome->Fail(std::current_exception()); }
    void return_value(T value) { Outcome->Complete(std::move(value)); }
  };

  bool IsDone() const { return _outcome->IsDone(); }
  // Rethrows a failure; std::logic_error before the end.
  const T& Result() const { return _outcome->Result(); }

  operator std::shared_ptr<AsyncOperation>() const { return _outcome; }

  auto operator co_await() const {
    struct Awaiter {
      std::shared_ptr<Job<T>> Outcome;
      bool await_ready() const { return Outcome->IsDone(); }
      void await_suspend(std::coroutine_handle<> waiting) const {
        PostToMainThreadWhen([outcome = Outcome] { return outcome->IsDone(); }, [waiting] { waiting.resume(); });
      }
      T await_resume() const { return Outcome->Result(); }
    };
    return Awaiter{_outcome};
  }

 private:
  explicit Async(std::shared_ptr<Job<T>> outcome) : _outcome(std::move(outcome)) {}
  std::shared_ptr<Job<T>> _outcome;
};

// Waits until the condition holds, then goes on on the main thread. Throws what the condition throws, and
// OperationCancelled when stopped before.
struct When {
  std::function<bool()> Condition;
  std::stop_token Stop;

  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> waiting) const {
    PostToMainThreadWhen([condition = Condition, stop = Stop] { return stop.stop_requested() || condition(); },
                         [waiting] { waiting.resume(); });
  }
  void await_resume() const {
    if (!Condition() && Stop.stop_requested()) throw OperationCancelled();
  }
};

inline When Done(std::shared_ptr<AsyncOperation> operation, std::stop_token stop = {}) {
  return {[operation = std::move(operation)] { return operation->IsDone(); }, std::move(stop)};
}

inline When Delay(double seconds, std::stop_token stop = {}) {
  return {[until = CurrentClock().MonotonicSeconds() + seconds] { return CurrentClock().MonotonicSeconds() >= until; },
          std::move(stop)};
}

}  // namespace plom
