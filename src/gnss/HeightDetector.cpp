#include "HeightDetector.h"

#include "Clock.h"
#include "ErrorReason.h"
#include "RetryPause.h"
#include "SignedIn.h"
#include "ThrowIfEmpty.h"

namespace plom {

HeightDetector::HeightDetector(HeightQuery requestHeight, Component* host, int timeoutSeconds, LogPtr log,
                               std::string heightKind)
    : _requestHeight(std::move(requestHeight)),
      _host(host),
      _timeoutSeconds(timeoutSeconds),
      _log(std::move(log)),
      _heightKind(std::move(heightKind)) {
  ThrowIfEmpty(host, "host");
}

RoutineOf<double> HeightDetector::Detect(const GeoCoordinate& location) {
  if (!IsSignedIn()) return YieldCachedHeight(_cachedHeight);
  if (!CanReuseRequest(location)) StartRequest(location);
  return WaitForHeight(_cachedHeight, _lastRequest->HeightTask, _timeoutSeconds, _log, _heightKind);
}

// True if the last request was for a place less than 10 m away. If this request has failed, returns false after ten
// seconds, so that the request is repeated.
bool HeightDetector::CanReuseRequest(const GeoCoordinate& location) const {
  constexpr double THRESHOLD_METERS = 10;
  if (!_lastRequest || !location.Equals(_lastRequest->Location, THRESHOLD_METERS)) return false;
  return !_lastRequest->HeightTask.IsFaulted() ||
         CurrentClock().MonotonicSeconds() < _lastRequest->FailedAt + RetryPause::FIRST_PAUSE_SECONDS;
}

void HeightDetector::StartRequest(const GeoCoordinate& location) {
  const int requestNumber = _lastRequest ? _lastRequest->RequestNumber + 1 : 1;
  _lastRequest = std::make_shared<Request>(Request{location, _requestHeight(location), requestNumber});
  _lastRequest->HeightTask.ContinueWith([weakRequest = std::weak_ptr(_lastRequest), cachedHeight = _cachedHeight,
                                         requestNumber, log = _log,
                                         logThrottle = _logThrottle](const Task<float>& heightTask) {
    if (heightTask.IsFaulted()) {
      if (logThrottle->ShouldLog(MessageOf(heightTask.Exception()))) log->LogException(heightTask.Exception());
      if (const auto failedRequest = weakRequest.lock()) failedRequest->FailedAt = CurrentClock().MonotonicSeconds();
    } else if (!heightTask.IsCanceled() && requestNumber > cachedHeight->RequestNumber) {
      *cachedHeight = {requestNumber, heightTask.Result()};
    }
  });
  RunCoroutine(_lastRequest->HeightTask, *_host);
}

RoutineOf<double> HeightDetector::YieldCachedHeight(std::shared_ptr<const Height> cachedHeight) {
  co_yield cachedHeight->Metres;
}

RoutineOf<double> HeightDetector::WaitForHeight(std::shared_ptr<const Height> cachedHeight, Task<float> heightTask,
                                                int timeoutSeconds, LogPtr log, std::string heightKind) {
  const double stopWaitingAt = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (cachedHeight->RequestNumber == 0 && !heightTask.IsCompleted() &&
         CurrentClock().MonotonicSeconds() < stopWaitingAt)
    co_yield NextFrame{};
  if (cachedHeight->RequestNumber == 0)
    log->LogTraceFormat("Get {0} {1}.", heightKind, heightTask.IsCompleted() ? "failed" : "height time out");
  co_yield cachedHeight->Metres;
}

}  // namespace plom
