#include "LogentriesLog.h"

#include <condition_variable>
#include <deque>
#include <future>
#include <thread>

#include "Clock.h"
#include "Http.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

constexpr std::size_t BATCH_SIZE = 10;
constexpr std::size_t LOW_PRIORITY_LIMIT = 1000;
constexpr double HIGH_PRIORITY_IDLE_SECONDS = 1;
constexpr double LOW_PRIORITY_IDLE_SECONDS = 3;

struct QueuedMessage {
  std::string Address;
  LogMessage Message;
};

// A queue of messages, and the thread that sends them.
class Sender {
 public:
  Sender(std::size_t limit, double idleSeconds) : _maxQueueSize(limit), _idleSeconds(idleSeconds) {}

  void Start() {
    const std::lock_guard lock(_mutex);
    if (_senderThread.joinable()) return;
    _cancelSource = {};
    _hasEnded = false;
    _senderThread = std::jthread([this](std::stop_token stop) { Run(stop, _cancelSource.get_token()); });
  }

  void Push(QueuedMessage queued) {
    const std::lock_guard lock(_mutex);
    if (_queue.size() < _maxQueueSize) _queue.push_back(std::move(queued));
  }

  void Stop(std::chrono::steady_clock::time_point deadline) {
    std::unique_lock lock(_mutex);
    if (!_senderThread.joinable()) return;
    _senderThread.request_stop();
    _endCondition.wait_until(lock, deadline, [this] { return _hasEnded; });
    _cancelSource.request_stop();
    std::jthread thread = std::move(_senderThread);
    lock.unlock();
    thread.join();
  }

 private:
  // Sends messages until Stop() is called, then the rest of the queue. The cancelToken stops it earlier.
  void Run(const std::stop_token& stop, const std::stop_token& cancelToken) {
    while (!cancelToken.stop_requested()) {
      const auto batch = TakeBatch();
      if (!batch.empty())
        SendBatch(batch, cancelToken);
      else if (stop.stop_requested())
        break;
      else
        CurrentClock().SleepUntil(CurrentClock().MonotonicSeconds() + _idleSeconds, stop);
    }
    const std::lock_guard lock(_mutex);
    _hasEnded = true;
    _endCondition.notify_all();
  }

  std::vector<QueuedMessage> TakeBatch() {
    const std::lock_guard lock(_mutex);
    const auto end = _queue.begin() + static_cast<std::ptrdiff_t>(std::min(BATCH_SIZE, _queue.size()));
    std::vector<QueuedMessage> batch(std::make_move_iterator(_queue.begin()), std::make_move_iterator(end));
    _queue.erase(_queue.begin(), end);
    return batch;
  }

  // Sends the messages one after another. If one fails, the rest are dropped. The failure is not logged, because that
  // entry would be sent too.
  static void SendBatch(const std::vector<QueuedMessage>& batch, const std::stop_token& cancelToken) {
    for (const QueuedMessage& queued : batch) {
      const auto status = std::make_shared<std::promise<int>>();
      const auto request =
          SendHttp({.Method = "POST", .Url = queued.Address, .Body = ToJson(queued.Message), .IsIdempotent = true},
                   [status](const HttpResponse& response) { status->set_value(response.Status); });
      const std::stop_callback cancelRequest(cancelToken, [&] { request->Cancel(); });
      if (const int responseStatus = status->get_future().get(); responseStatus < 200 || responseStatus > 299) return;
    }
  }

  const std::size_t _maxQueueSize;
  const double _idleSeconds;
  std::mutex _mutex;
  std::deque<QueuedMessage> _queue;
  std::condition_variable _endCondition;
  bool _hasEnded = false;
  std::stop_source _cancelSource;
  std::jthread _senderThread;
};

struct Senders {
  Sender Low{LOW_PRIORITY_LIMIT, LOW_PRIORITY_IDLE_SECONDS};
  Sender High{std::numeric_limits<std::size_t>::max(), HIGH_PRIORITY_IDLE_SECONDS};
};

Senders& Shared() {
  static auto* senders = new Senders;  // never destroyed, as other threads may log until the end
  return *senders;
}

}  // namespace

LogentriesLog::LogentriesLog(std::string_view serverUrl, std::string_view token, LogContext context)
    : _address(std::string(serverUrl) + "/noformat/logs/" + PercentEncode(token)), _context(std::move(context)) {
  ThrowIfEmpty(token, "token");
  Shared().Low.Start();
  Shared().High.Start();
}

void LogentriesLog::Log(std::string_view message, LogLevel level) {
  Sender& sender = level == LogLevel::Error ? Shared().High : Shared().Low;
  sender.Push({_address, LogMessage(message, level, _context)});
}

void LogentriesLog::StopSending(double limitSeconds) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(std::lround(limitSeconds * 1000));
  Shared().High.Stop(deadline);
  Shared().Low.Stop(deadline);
}

}  // namespace plom
