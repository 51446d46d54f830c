// The threads of a server. Each open connection needs one, so there may be hundreds. A thread starts only if all others
// are busy, as most servers need just a few.
#pragma once

#include <httplib.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace plom {

class GrowingThreadPool : public httplib::TaskQueue {
 public:
  explicit GrowingThreadPool(std::size_t maxThreads) : _maxThreads(maxThreads) {}

  void enqueue(std::function<void()> task) override {
    const std::lock_guard lock(_mutex);
    _tasks.push_back(std::move(task));
    if (_tasks.size() > _idleThreads && _threads.size() < _maxThreads) _threads.emplace_back([this] { Run(); });
    _tasksChanged.notify_one();
  }

  void shutdown() override {
    {
      const std::lock_guard lock(_mutex);
      _isShutDown = true;
    }
    _tasksChanged.notify_all();
    for (std::thread& thread : _threads) thread.join();
  }

 private:
  void Run() {
    std::unique_lock lock(_mutex);
    while (true) {
      ++_idleThreads;
      _tasksChanged.wait(lock, [this] { return _isShutDown || !_tasks.empty(); });
      --_idleThreads;
      if (_tasks.empty()) return;
      const std::function<void()> task = std::move(_tasks.front());
      _tasks.pop_front();
      lock.unlock();
      task();
      lock.lock();
    }
  }

  const std::size_t _maxThreads;
  std::mutex _mutex;
  std::condition_variable _tasksChanged;
  std::deque<std::function<void()>> _tasks;
  std::vector<std::thread> _threads;
  std::size_t _idleThreads = 0;
  bool _isShutDown = false;
};

}  // namespace plom
