// Work on a pool of threads, whose outcome the main thread polls.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>

namespace plom {

// Something under way that a routine can wait for. Its state is shared-owned, so it may outlive whoever waits.
class AsyncOperation {
 public:
  virtual ~AsyncOperation() = default;
  virtual bool IsDone() const = 0;
};

template <class T>
class Job : public AsyncOperation {
 public:
  bool IsDone() const override { return _done.load(std::memory_order_acquire); }
  // The outcome once done; rethrows what the work threw.
  const T& Result() const {
    if (!IsDone()) throw std::logic_error("The job has not ended yet.");
    if (_failure) std::rethrow_exception(_failure);
    return *_result;
  }
  std::exception_ptr Failure() const { return IsDone() ? _failure : nullptr; }

  void Complete(T result) {
    _result = std::move(result);
    _done.store(true, std::memory_order_release);
  }
  void Fail(std::exception_ptr failure) {
    _failure = std::move(failure);
    _done.store(true, std::memory_order_release);
  }

 private:
  std::optional<T> _result;
  std::exception_ptr _failure;
  std::atomic<bool> _done{false};
};

// Queues work for the pool. A virtual clock stands still until it has ended.
void RunInThreadPool(std::function<void()> work);

// struct Nothing stands for the result of work that has none.
struct Nothing {};

template <class Work>
auto RunJob(Work work) {
  using Plain = std::invoke_result_t<Work&>;
  using Result = std::conditional_t<std::is_void_v<Plain>, Nothing, Plain>;
  auto job = std::make_shared<Job<Result>>();
  RunInThreadPool([job, work = std::move(work)]() mutable {
    try {
      if constexpr (std::is_void_v<Plain>) {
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

// Ends the pool: running work is waited for, at most for the given time; queued work is dropped.
void StopThreadPool(double limitSeconds = 2);

}  // namespace plom
