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

class Pool : public std::enable_shared_from_this<Pool> {
 public:
  static std::shared_ptr<Pool> Current(bool create) {
    struct Slot {
      std::mutex Mutex;
      std::shared_ptr<Pool> Used;
    };
    static auto* slot = [] {
      std::atexit([] { StopThreadPool(); });  // before statics go
      return new Slot;                        // outlives every thread
    }();
    const std::lock_guard lock(slot->Mutex);
    if (!create) return std::exchange(slot->Used, nullptr);
    if (!slot->Used) slot->Used = std::make_shared<Pool>();
    return slot->Used;
  }

  void Run(std::function<void()> work) {
    const std::lock_guard lock(_mutex);
    if (_isStopped) return;
    _queue.push_back({std::move(work), CurrentClock().PauseWhileBusy()});
    if (_queue.size() > _idle && _threads < MAXIMUM_THREADS) {
      ++_threads;
      _started.emplace_back([self = shared_from_this()] { self->Work(); });
    }
    _changed.notify_one();
  }

  void Stop(double limitSeconds) {
    std::unique_lock lock(_mutex);
    _isStopped = true;
    _queue.clear();
    _changed.notify_all();
    const auto haveEnded = [&] { return _threads == 0; };
    const bool isOver = _changed.wait_for(lock, std::chrono::duration<double>(limitSeconds), haveEnded);
    lock.unlock();
    // What a thread's libraries keep for it is freed at its very end: the process must not be over before.
    for (std::thread& thread : _started) isOver ? thread.join() : thread.detach();
    _started.clear();
  }

 private:
  struct Item {
    std::function<void()> Work;
    std::shared_ptr<void> ClockHold;
  };
  static constexpr int MAXIMUM_THREADS = 16;  // some jobs wait rather than compute

  void Work() {
    std::unique_lock lock(_mutex);
    while (!_isStopped) {
      if (_queue.empty()) {
        ++_idle;
        _changed.wait(lock, [&] { return _isStopped || !_queue.empty(); });
        --_idle;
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
    --_threads;
    _changed.notify_all();
  }

  std::mutex _mutex;
  std::condition_variable _changed;
  std::deque<Item> _queue;
  std::vector<std::thread> _started;
  int _threads = 0;
  std::size_t _idle = 0;
  bool _isStopped = false;
};

}  // namespace

void RunInThreadPool(std::function<void()> work) { Pool::Current(true)->Run(std::move(work)); }

void StopThreadPool(double limitSeconds) {
  if (const auto pool = Pool::Current(false)) pool->Stop(limitSeconds);
}

}  // namespace plom
