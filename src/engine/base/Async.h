// Async<T> is a coroutine that belongs to no component. Routines of components are in Routine.h.
//
//   Async<std::string> Fetch(std::string url, std::stop_token stop) {
//     const auto call = SendHttp({.Url = url});
//     co_await Done(call, stop);             // resumes on the main thread, or throws OperationCancelled
//     co_return call->Response().Body;
//   }
//
// Calling the function runs the coroutine until it has to wait for the first time. The coroutine continues even if the
// caller drops the Async object. A routine can yield an Async object to wait for the end of the coroutine.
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
    promise_type() = default;  // without this constructor, the coroutine's arguments would initialise ResultJob
    std::shared_ptr<Job<T>> ResultJob = std::make_shared<Job<T>>();

    Async get_return_object() { return Async(ResultJob); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception() { ResultJob->Fail(std::current_exception()); }
    void return_value(T value) { ResultJob->Complete(std::move(value)); }
  };

  bool IsDone() const { return _resultJob->IsDone(); }
  // Returns the result or rethrows the coroutine's exception. Throws std::logic_error while IsDone() is false.
  const T& Result() const { return _resultJob->Result(); }

  operator std::shared_ptr<AsyncOperation>() const { return _resultJob; }

  auto operator co_await() const {
    struct Awaiter {
      std::shared_ptr<Job<T>> ResultJob;
      bool await_ready() const { return ResultJob->IsDone(); }
      void await_suspend(std::coroutine_handle<> waitingCoroutine) const {
        PostToMainThreadWhen([job = ResultJob] { return job->IsDone(); },
                             [waitingCoroutine] { waitingCoroutine.resume(); });
      }
      T await_resume() const { return ResultJob->Result(); }
    };
    return Awaiter{_resultJob};
  }

 private:
  explicit Async(std::shared_ptr<Job<T>> job) : _resultJob(std::move(job)) {}
  std::shared_ptr<Job<T>> _resultJob;
};

// co_await When{condition, stop} waits until the condition is true, then resumes on the main thread. Throws the
// condition's exceptions, and OperationCancelled if a stop is requested before the condition is true.
struct When {
  std::function<bool()> Condition;
  std::stop_token Stop;

  bool await_ready() const { return false; }
  void await_suspend(std::coroutine_handle<> waitingCoroutine) const {
    PostToMainThreadWhen([condition = Condition, stop = Stop] { return stop.stop_requested() || condition(); },
                         [waitingCoroutine] { waitingCoroutine.resume(); });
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
