// Runs work in a thread pool. The main thread checks with IsDone() whether the work has ended.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>

namespace plom {

// An operation that a routine can wait for. It is held by std::shared_ptr, as it may outlive the waiting routine.
class AsyncOperation {
 public:
  virtual ~AsyncOperation() = default;
  virtual bool IsDone() const = 0;
};

template <class T>
class Job : public AsyncOperation {
 public:
  bool IsDone() const override { return _isDone.load(std::memory_order_acquire); }
  // Returns the result or rethrows the exception of the work. Throws std::logic_error while IsDone() is false.
  const T& Result() const {
    if (!IsDone()) throw std::logic_error("The job has not ended yet.");
    if (_failure) std::rethrow_exception(_failure);
    return *_result;
  }
  std::exception_ptr Failure() const { return IsDone() ? _failure : nullptr; }

  void Complete(T result) {
    _result = std::move(result);
    _isDone.store(true, std::memory_order_release);
  }
  void Fail(std::exception_ptr failure) {
    _failure = std::move(failure);
    _isDone.store(true, std::memory_order_release);
  }

 private:
  std::optional<T> _result;
  std::exception_ptr _failure;
  std::atomic<bool> _isDone{false};
};

// Queues work for the thread pool. A virtual clock pauses meanwhile, up to a time limit: see Clock::PauseWhileBusy().
void RunInThreadPool(std::function<void()> work);

// The result of a job whose work returns void.
struct Nothing {};

template <class Work>
auto RunJob(Work work) {
  using Returned = std::invoke_result_t<Work&>;
  using Result = std::conditional_t<std::is_void_v<Returned>, Nothing, Returned>;
  auto job = std::make_shared<Job<Result>>();
  RunInThreadPool([job, work = std::move(work)]() mutable {
    try {
      if constexpr (std::is_void_v<Returned>) {
        work();
        job->Complete({});
      } else {
        job->Complete(work());
      }
    } catch (...) {
      job->Fail(std::current_exception());
    }
  });
  return job;
}

// Stops the thread pool. Waits for running work, but not longer than limitSeconds. Discards queued work.
void StopThreadPool(double limitSeconds = 2);

}  // namespace plom
