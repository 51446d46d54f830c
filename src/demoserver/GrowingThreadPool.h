// The threads of a server. A connection that is kept open holds one, so there may be hundreds; each starts when all the
// others are busy, as most servers never need more than a few.
#pragma once

#include <httplib.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace plom {

class GrowingThreadPool : public httplib::TaskQueue {
 public:
  explicit GrowingThreadPool(std::size_t most) : _most(most) {}

  void enqueue(std::function<void()> work) override {
    const std::lock_guard lock(_mutex);
    _work.push_back(std::move(work));
    if (_work.size() > _idle && _threads.size() < _most) _threads.emplace_back([this] { Run(); });
    _changed.notify_one();
  }

  void shutdown() override {
    {
      const std::lock_guard lock(_mutex);
      _isOver = true;
    }
    _changed.notify_all();
    for (std::thread& thread : _threads) thread.join();
  }

 private:
  void Run() {
    std::unique_lock lock(_mutex);
    while (true) {
      ++_idle;
      _changed.wait(lock, [this] { return _isOver || !_work.empty(); });
      --_idle;
      if (_work.empty()) return;
      const std::function<void()> work = std::move(_work.front());
      _work.pop_front();
      lock.unlock();
      work();
      lock.lock();
    }
  }

  const std::size_t _most;
  std::mutex _mutex;
  std::condition_variable _changed;
  std::deque<std::function<void()>> _work;
  std::vector<std::thread> _threads;
  std::size_t _idle = 0;
  bool _isOver = false;
};

}  // namespace plom
