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
  // Returns the current pool, and creates it if there is none. With create = false, removes the pool and returns it.
  static std::shared_ptr<ThreadPool> Current(bool create) {
    struct Holder {
      std::mutex Mutex;
      std::shared_ptr<ThreadPool> Instance;
    };
    static auto* holder = [] {
      std::atexit([] { StopThreadPool(); });  // runs before static objects are destroyed
      return new Holder;                      // never freed: threads may use it until the process ends
    }();
    const std::lock_guard lock(holder->Mutex);
    if (!create) return std::exchange(holder->Instance, nullptr);
    if (!holder->Instance) holder->Instance = std::make_shared<ThreadPool>();
    return holder->Instance;
  }

  void Run(std::function<void()> work) {
    const std::lock_guard lock(_mutex);
    if (_isStopped) return;
    _queue.push_back({std::move(work), CurrentClock().PauseWhileBusy()});
    if (_queue.size() > _idleThreads && _runningThreads < MAXIMUM_THREADS) {
      ++_runningThreads;
      _threads.emplace_back([self = shared_from_this()] { self->Work(); });
    }
    _stateChanged.notify_one();
  }

  void Stop(double limitSeconds) {
    std::unique_lock lock(_mutex);
    _isStopped = true;
    _queue.clear();
    _stateChanged.notify_all();
    const auto haveFinished = [&] { return _runningThreads == 0; };
    const bool hasFinished = _stateChanged.wait_for(lock, std::chrono::duration<double>(limitSeconds), haveFinished);
    lock.unlock();
    // Libraries free the data of a thread when it exits. That must happen before the process ends, so join if possible.
    for (std::thread& thread : _threads) hasFinished ? thread.join() : thread.detach();
    _threads.clear();
  }

 private:
  struct Item {
    std::function<void()> Work;
    std::shared_ptr<void> ClockPause;
  };
  static constexpr int MAXIMUM_THREADS = 16;  // more than the phone has processors, as some jobs only wait

  void Work() {
    std::unique_lock lock(_mutex);
    while (!_isStopped) {
      if (_queue.empty()) {
        ++_idleThreads;
        _stateChanged.wait(lock, [&] { return _isStopped || !_queue.empty(); });
        --_idleThreads;
        continue;
      }
      Item item = std::move(_queue.front());
      _queue.pop_front();
      lock.unlock();
      try {
        item.Work();
      } catch (...) {
        WriteException(std::current_exception());
      }
      item = {};
      lock.lock();
    }
    --_runningThreads;
    _stateChanged.notify_all();
  }

  std::mutex _mutex;
  std::condition_variable _stateChanged;
  std::deque<Item> _queue;
  std::vector<std::thread> _threads;
  int _runningThreads = 0;
  std::size_t _idleThreads = 0;
  bool _isStopped = false;
};

}  // namespace

void RunInThreadPool(std::function<void()> work) { ThreadPool::Current(true)->Run(std::move(work)); }

void StopThreadPool(double limitSeconds) {
  if (const auto pool = ThreadPool::Current(false)) pool->Stop(limitSeconds);
}

}  // namespace plom
