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
constexpr std::size_t LOW_PRIORITY_QUEUE_SIZE = 1000;
constexpr double HIGH_PRIORITY_CHECK_SECONDS = 1;  // between checks of an empty queue
constexpr double LOW_PRIORITY_CHECK_SECONDS = 3;   // between checks of an empty queue

struct QueuedMessage {
  std::string Url;
  LogMessage Message;
};

// A queue of messages, and the thread that sends them.
class Sender {
 public:
  Sender(std::size_t maxQueueSize, double checkIntervalSeconds)
      : _maxQueueSize(maxQueueSize), _checkIntervalSeconds(checkIntervalSeconds) {}

  void Start() {
    const std::lock_guard lock(_mutex);
    if (_senderThread.joinable()) return;
    _cancelSource = {};
    _hasThreadEnded = false;
    _senderThread =
        std::jthread([this](std::stop_token stopToken) { SendUntilStopped(stopToken, _cancelSource.get_token()); });
  }

  void Push(QueuedMessage queuedMessage) {
    const std::lock_guard lock(_mutex);
    if (_messageQueue.size() < _maxQueueSize) _messageQueue.push_back(std::move(queuedMessage));
  }

  void Stop(std::chrono::steady_clock::time_point cancelSendingAt) {
    std::unique_lock lock(_mutex);
    if (!_senderThread.joinable()) return;
    _senderThread.request_stop();
    _threadEndCondition.wait_until(lock, cancelSendingAt, [this] { return _hasThreadEnded; });
    _cancelSource.request_stop();
    std::jthread thread = std::move(_senderThread);
    lock.unlock();
    thread.join();
  }

 private:
  // Sends messages until Stop() is called, and then the rest of the queue. A stop request of the cancelToken
  // ends the thread at once, without sending the rest.
  void SendUntilStopped(const std::stop_token& stopToken, const std::stop_token& cancelToken) {
    while (!cancelToken.stop_requested()) {
      const auto batch = TakeBatch();
      if (!batch.empty())
        SendBatch(batch, cancelToken);
      else if (stopToken.stop_requested())
        break;
      else
        CurrentClock().SleepUntil(CurrentClock().MonotonicSeconds() + _checkIntervalSeconds, stopToken);
    }
    const std::lock_guard lock(_mutex);
    _hasThreadEnded = true;
    _threadEndCondition.notify_all();
  }

  std::vector<QueuedMessage> TakeBatch() {
    const std::lock_guard lock(_mutex);
    const auto batchEnd =
        _messageQueue.begin() + static_cast<std::ptrdiff_t>(std::min(BATCH_SIZE, _messageQueue.size()));
    std::vector<QueuedMessage> batch(std::make_move_iterator(_messageQueue.begin()), std::make_move_iterator(batchEnd));
    _messageQueue.erase(_messageQueue.begin(), batchEnd);
    return batch;
  }

  // Sends the messages one after another. If a request fails, drops the remaining messages of the batch. Does not log
  // the failure, because the log entry would be sent, too.
  static void SendBatch(const std::vector<QueuedMessage>& batch, const std::stop_token& cancelToken) {
    for (const QueuedMessage& queuedMessage : batch) {
      const auto statusPromise = std::make_shared<std::promise<int>>();
      const auto request = SendHttp(
          {.Method = "POST", .Url = queuedMessage.Url, .Body = ToJson(queuedMessage.Message), .IsIdempotent = true},
          [statusPromise](const HttpResponse& response) { statusPromise->set_value(response.Status); });
      const std::stop_callback cancelRequest(cancelToken, [&] { request->Cancel(); });
      if (const int responseStatus = statusPromise->get_future().get(); responseStatus < 200 || responseStatus > 299)
        return;
    }
  }

  const std::size_t _maxQueueSize;
  const double _checkIntervalSeconds;
  std::mutex _mutex;
  std::deque<QueuedMessage> _messageQueue;
  std::condition_variable _threadEndCondition;
  bool _hasThreadEnded = false;
  std::stop_source _cancelSource;
  std::jthread _senderThread;
};

struct Senders {
  Sender LowPrioritySender{LOW_PRIORITY_QUEUE_SIZE, LOW_PRIORITY_CHECK_SECONDS};
  Sender HighPrioritySender{std::numeric_limits<std::size_t>::max(), HIGH_PRIORITY_CHECK_SECONDS};
};

Senders& SharedSenders() {
  static auto* senders = new Senders;  // never destroyed, because other threads may log until the process ends
  return *senders;
}

}  // namespace

LogentriesLog::LogentriesLog(std::string_view serverUrl, std::string_view token, LogContext context)
    : _address(std::string(serverUrl) + "/noformat/logs/" + PercentEncode(token)), _logContext(std::move(context)) {
  ThrowIfEmpty(token, "token");
  SharedSenders().LowPrioritySender.Start();
  SharedSenders().HighPrioritySender.Start();
}

void LogentriesLog::Log(std::string_view message, LogLevel level) {
  Sender& sender = level == LogLevel::Error ? SharedSenders().HighPrioritySender : SharedSenders().LowPrioritySender;
  sender.Push({_address, LogMessage(message, level, _logContext)});
}

void LogentriesLog::StopSending(double limitSeconds) {
  const auto cancelSendingAt =
      std::chrono::steady_clock::now() + std::chrono::milliseconds(std::lround(limitSeconds * 1000));
  SharedSenders().HighPrioritySender.Stop(cancelSendingAt);
  SharedSenders().LowPrioritySender.Stop(cancelSendingAt);
}

}  // namespace plom
