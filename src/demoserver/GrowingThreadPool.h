// The threads of a server. Each open connection needs a thread, so there may be hundreds. A new thread starts only if
// all others are busy, because most servers need just a few threads.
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

  using EnqueueResult = decltype(std::declval<TaskQueue&>().enqueue({}));  // void, or bool in newer versions of httplib
  EnqueueResult enqueue(std::function<void()> task) override {
    const std::lock_guard lock(_mutex);
    _tasks.push_back(std::move(task));
    if (_tasks.size() > _idleThreadCount && _threads.size() < _maxThreads)
      _threads.emplace_back([this] { RunTasks(); });
    _tasksChangedCondition.notify_one();
    return EnqueueResult(true);
  }

  void shutdown() override {
    {
      const std::lock_guard lock(_mutex);
      _isShutDown = true;
    }
    _tasksChangedCondition.notify_all();
    for (std::thread& thread : _threads) thread.join();
  }

 private:
  void RunTasks() {
    std::unique_lock lock(_mutex);
    while (true) {
      ++_idleThreadCount;
      _tasksChangedCondition.wait(lock, [this] { return _isShutDown || !_tasks.empty(); });
      --_idleThreadCount;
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
  std::condition_variable _tasksChangedCondition;
  std::deque<std::function<void()>> _tasks;
  std::vector<std::thread> _threads;
  std::size_t _idleThreadCount = 0;
  bool _isShutDown = false;
};

}  // namespace plom
