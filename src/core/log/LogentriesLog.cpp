#include "LogentriesLog.h"

#include <condition_variable>
#include <deque>
#include <future>
#include <thread>

#include "Clock.h"
#include "ExpectGiven.h"
#include "Http.h"

namespace plom {
namespace {

constexpr std::size_t BATCH_SIZE = 10;
constexpr std::size_t LOW_PRIORITY_LIMIT = 1000;
constexpr std::size_t HIGH_PRIORITY_LIMIT = 10'000;  // a day without a network must not fill the phone's memory
constexpr double HIGH_PRIORITY_IDLE_SECONDS = 1;
constexpr double LOW_PRIORITY_IDLE_SECONDS = 3;
constexpr double RETRY_SECONDS = 10;  // without a connection

struct Outgoing {
  std::string Address;
  LogMessage Message;
};

bool FoundNoConnection(const HttpResponse& response) {
  return response.End == HttpEnd::ConnectionFailed || response.End == HttpEnd::ConnectionTimedOut ||
         response.End == HttpEnd::TimedOut;
}

// A queue of lines and the thread that sends them.
class Sender {
 public:
  Sender(std::size_t limit, double idleSeconds) : _limit(limit), _idleSeconds(idleSeconds) {}

  void Start() {
    const std::lock_guard lock(_mutex);
    if (_thread.joinable()) return;
    _giveUp = {};
    _hasEnded = false;
    _thread = std::jthread([this](std::stop_token stop) { Run(stop, _giveUp.get_token()); });
  }

  void Push(Outgoing outgoing) {
    const std::lock_guard lock(_mutex);
    if (_queue.size() < _limit) _queue.push_back(std::move(outgoing));
  }

  void Stop(std::chrono::steady_clock::time_point limit) {
    std::unique_lock lock(_mutex);
    if (!_thread.joinable()) return;
    _thread.request_stop();
    _ended.wait_until(lock, limit, [this] { return _hasEnded; });
    _giveUp.request_stop();
    std::jthread thread = std::move(_thread);
    lock.unlock();
    thread.join();
  }

 private:
  // Sends until it is stopped, then what is left, if there is a connection.
  void Run(const std::stop_token& stop, const std::stop_token& giveUp) {
    while (!giveUp.stop_requested()) {
      std::vector<Outgoing> batch = TakeBatch();
      const bool isIdle = batch.empty();
      SendBatch(batch, giveUp);
      const bool isConnected = batch.empty();
      PutBack(std::move(batch));
      if (!isIdle && isConnected) continue;
      if (stop.stop_requested()) break;
      const double pause = isIdle ? _idleSeconds : RETRY_SECONDS;
      CurrentClock().SleepUntil(CurrentClock().MonotonicSeconds() + pause, stop);
    }
    const std::lock_guard lock(_mutex);
    _queue.clear();
    _hasEnded = true;
    _ended.notify_all();
  }

  std::vector<Outgoing> TakeBatch() {
    const std::lock_guard lock(_mutex);
    const auto end = _queue.begin() + static_cast<std::ptrdiff_t>(std::min(BATCH_SIZE, _queue.size()));
    std::vector<Outgoing> batch(std::make_move_iterator(_queue.begin()), std::make_move_iterator(end));
    _queue.erase(_queue.begin(), end);
    return batch;
  }

  void PutBack(std::vector<Outgoing> batch) {
    const std::lock_guard lock(_mutex);
    _queue.insert(_queue.begin(), std::make_move_iterator(batch.begin()), std::make_move_iterator(batch.end()));
  }

  // Leaves what found no connection. A refusal ends the batch. Neither is reported, since the report would be the next
  // line to send.
  static void SendBatch(std::vector<Outgoing>& batch, const std::stop_token& giveUp) {
    for (auto outgoing = batch.begin(); outgoing != batch.end(); ++outgoing) {
      const auto answer = std::make_shared<std::promise<HttpResponse>>();
      const auto call = SendHttp(
          {.Method = "POST", .Url = outgoing->Address, .Body = ToJson(outgoing->Message), .MayBeRepeated = true},
          [answer](const HttpResponse& response) { answer->set_value(response); });
      const std::stop_callback cancel(giveUp, [&] { call->Cancel(); });
      const HttpResponse response = answer->get_future().get();
      if (FoundNoConnection(response)) {
        batch.erase(batch.begin(), outgoing);
        return;
      }
      if (response.Status < 200 || response.Status > 299) break;
    }
    batch.clear();
  }

  const std::size_t _limit;
  const double _idleSeconds;
  std::mutex _mutex;
  std::deque<Outgoing> _queue;
  std::condition_variable _ended;
  bool _hasEnded = false;
  std::stop_source _giveUp;
  std::jthread _thread;
};

struct Senders {
  Sender Low{LOW_PRIORITY_LIMIT, LOW_PRIORITY_IDLE_SECONDS};
  Sender High{HIGH_PRIORITY_LIMIT, HIGH_PRIORITY_IDLE_SECONDS};
};

Senders& Shared() {
  static auto* senders = new Senders;  // outlives every thread that logs
  return *senders;
}

}  // namespace

LogentriesLog::LogentriesLog(std::string_view serverUrl, std::string_view token, LogContext context)
    : _address(std::string(serverUrl) + "/noformat/logs/" + PercentEncode(token)), _context(std::move(context)) {
  ExpectGiven(token, "token");
  Shared().Low.Start();
  Shared().High.Start();
}

void LogentriesLog::Log(std::string_view message, LogLevel level) {
  Sender& sender = level == LogLevel::Error ? Shared().High : Shared().Low;
  sender.Push({_address, LogMessage(message, level, _context)});
}

void LogentriesLog::StopSending(double limitSeconds) {
  const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(std::lround(limitSeconds * 1000));
  Shared().High.Stop(limit);
  Shared().Low.Stop(limit);
}

}  // namespace plom
