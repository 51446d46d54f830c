#include "Jobs.h"

#include <condition_variable>
#include <deque>
#include <thread>
#include <utility>
#include <vector>

#include "Clock.h"
#include "EngineLog.h"

namespace plom {
namespace {

class ThreadPool : public std::enable_shared_from_this<ThreadPool> {
 public:
  // With create = true, returns the current pool, and creates one if necessary. With create = false, removes the
  // current pool and returns it, or null if there is none.
  static std::shared_ptr<ThreadPool> GetOrRemovePool(bool create) {
    struct PoolHolder {
      std::mutex Mutex;
      std::shared_ptr<ThreadPool> Instance;
    };
    static auto* holder = [] {
      std::atexit([] { StopThreadPool(); });  // runs before static objects are destroyed
      return new PoolHolder;                  // never freed: threads may use it until the process ends
    }();
    const std::lock_guard lock(holder->Mutex);
    if (!create) return std::exchange(holder->Instance, nullptr);
    if (!holder->Instance) holder->Instance = std::make_shared<ThreadPool>();
    return holder->Instance;
  }

  void QueueWork(std::function<void()> work) {
    const std::lock_guard lock(_mutex);
    if (_isStopped) return;
    _queue.push_back({std::move(work), CurrentClock().PauseWhileBusy()});
    if (_queue.size() > _idleThreadCount && _runningThreadCount < MAXIMUM_THREADS) {
      ++_runningThreadCount;
      _threads.emplace_back([self = shared_from_this()] { self->RunQueuedJobs(); });
    }
    _stateChangedCondition.notify_one();
  }

  void Stop(double limitSeconds) {
    std::unique_lock lock(_mutex);
    _isStopped = true;
    _queue.clear();
    _stateChangedCondition.notify_all();
    const auto haveThreadsFinished = [&] { return _runningThreadCount == 0; };
    const bool canJoinThreads =
        _stateChangedCondition.wait_for(lock, std::chrono::duration<double>(limitSeconds), haveThreadsFinished);
    lock.unlock();
    // Joins the threads if all have finished: libraries free a thread's data when it exits, which must happen before
    // the process ends.
    for (std::thread& thread : _threads) canJoinThreads ? thread.join() : thread.detach();
    _threads.clear();
  }

 private:
  struct QueuedJob {
    std::function<void()> Work;
    std::shared_ptr<void> ClockPause;
  };
  static constexpr int MAXIMUM_THREADS = 16;  // more than the phone has processors, as some jobs only wait

  void RunQueuedJobs() {
    std::unique_lock lock(_mutex);
    while (!_isStopped) {
      if (_queue.empty()) {
        ++_idleThreadCount;
        _stateChangedCondition.wait(lock, [&] { return _isStopped || !_queue.empty(); });
        --_idleThreadCount;
        continue;
      }
      QueuedJob job = std::move(_queue.front());
      _queue.pop_front();
      lock.unlock();
      try {
        job.Work();
      } catch (...) {
        WriteException(std::current_exception());
      }
      job = {};
      lock.lock();
    }
    --_runningThreadCount;
    _stateChangedCondition.notify_all();
  }

  std::mutex _mutex;
  std::condition_variable _stateChangedCondition;
  std::deque<QueuedJob> _queue;
  std::vector<std::thread> _threads;
  int _runningThreadCount = 0;
  std::size_t _idleThreadCount = 0;
  bool _isStopped = false;
};

}  // namespace

void RunInThreadPool(std::function<void()> work) { ThreadPool::GetOrRemovePool(true)->QueueWork(std::move(work)); }

void StopThreadPool(double limitSeconds) {
  if (const auto pool = ThreadPool::GetOrRemovePool(false)) pool->Stop(limitSeconds);
}

}  // namespace plom
