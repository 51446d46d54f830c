#include "HeightDetector.h"

#include "Clock.h"
#include "ErrorReason.h"
#include "RetryPause.h"
#include "SignedIn.h"
#include "ThrowIfEmpty.h"

namespace plom {

HeightDetector::HeightDetector(HeightQuery query, Component* host, int timeoutSeconds, LogPtr log, std::string name)
    : _query(std::move(query)),
      _host(host),
      _timeoutSeconds(timeoutSeconds),
      _log(std::move(log)),
      _name(std::move(name)) {
  ThrowIfEmpty(host, "host");
}

RoutineOf<double> HeightDetector::Detect(const GeoCoordinate& location) {
  if (!IsSignedIn()) return GetLastHeight(_lastHeight);
  if (!CanReuseRequest(location)) StartRequest(location);
  return WaitForHeight(_lastHeight, _lastRequest->Outcome, _timeoutSeconds, _log, _name);
}

// After a failure, requests for the same place are paused for some seconds. Otherwise each fix would send one.
bool HeightDetector::CanReuseRequest(const GeoCoordinate& location) const {
  constexpr double THRESHOLD_METERS = 10;
  if (!_lastRequest || !location.Equals(_lastRequest->Location, THRESHOLD_METERS)) return false;
  return !_lastRequest->Outcome.IsFaulted() ||
         CurrentClock().MonotonicSeconds() < _lastRequest->FailedAt + RetryPause::FIRST_SECONDS;
}

void HeightDetector::StartRequest(const GeoCoordinate& location) {
  const int number = _lastRequest ? _lastRequest->Number + 1 : 1;
  _lastRequest = std::make_shared<Request>(Request{location, _query(location), number});
  _lastRequest->Outcome.ContinueWith([request = std::weak_ptr(_lastRequest), lastHeight = _lastHeight, number,
                                      log = _log, logThrottle = _logThrottle](const Task<float>& outcome) {
    if (outcome.IsFaulted()) {
      if (logThrottle->ShouldLog(MessageOf(outcome.Exception()))) log->LogException(outcome.Exception());
      if (const auto failed = request.lock()) failed->FailedAt = CurrentClock().MonotonicSeconds();
    } else if (!outcome.IsCanceled() && number > lastHeight->RequestNumber) {
      *lastHeight = {number, outcome.Result()};
    }
  });
  RunCoroutine(_lastRequest->Outcome, *_host);
}

RoutineOf<double> HeightDetector::GetLastHeight(std::shared_ptr<const Height> lastHeight) {
  co_yield lastHeight->Metres;
}

RoutineOf<double> HeightDetector::WaitForHeight(std::shared_ptr<const Height> lastHeight, Task<float> request,
                                                int timeoutSeconds, LogPtr log, std::string name) {
  const double deadline = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (lastHeight->RequestNumber == 0 && !request.IsCompleted() && CurrentClock().MonotonicSeconds() < deadline)
    co_yield NextFrame{};
  if (lastHeight->RequestNumber == 0)
    log->LogTraceFormat("Get {0} {1}.", name, request.IsCompleted() ? "failed" : "height time out");
  co_yield lastHeight->Metres;
}

}  // namespace plom
