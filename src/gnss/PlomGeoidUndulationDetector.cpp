#include "PlomGeoidUndulationDetector.h"

#include "Clock.h"
#include "ExpectGiven.h"
#include "LogManager.h"

namespace plom {

PlomGeoidUndulationDetector::PlomGeoidUndulationDetector(std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade,
                                                         Component* host, int timeOutSeconds)
    : _landscapeApiFacade(std::move(landscapeApiFacade)),
      _host(host),
      _timeoutSeconds(timeOutSeconds),
      _log(LogManager::GetLogger("GnssManager")) {
  ExpectGiven(_landscapeApiFacade, "landscapeApiFacade");
  ExpectGiven(host, "host");
}

Routine PlomGeoidUndulationDetector::DetectUndulation(const GeoCoordinate& location) {
  if (!MayServe(location)) Ask(location);
  return GetResultAfterTimeout(_request->Answer, _timeoutSeconds, _log);
}

// A failure counts for a while only, lest every fix asks again.
bool PlomGeoidUndulationDetector::MayServe(const GeoCoordinate& location) const {
  constexpr double THRESHOLD_METERS = 10;
  constexpr double PAUSE_AFTER_FAILURE_SECONDS = 10;
  if (!_request || !location.Equals(_request->Location, THRESHOLD_METERS)) return false;
  return !_request->Answer.IsFaulted() ||
         CurrentClock().MonotonicSeconds() < _request->FailedAt + PAUSE_AFTER_FAILURE_SECONDS;
}

void PlomGeoidUndulationDetector::Ask(const GeoCoordinate& location) {
  _request = std::make_shared<Request>(
      Request{location, AsTask<float>(_landscapeApiFacade->GetGeoidUndulationAtPoint(location))});
  _request->Answer.ContinueWith([request = std::weak_ptr(_request), log = _log](const Task<float>& answer) {
    if (!answer.IsFaulted()) return;
    log->LogException(answer.Exception());
    if (const auto failed = request.lock()) failed->FailedAt = CurrentClock().MonotonicSeconds();
  });
  RunCoroutine(_request->Answer, *_host);
}

Routine PlomGeoidUndulationDetector::GetResultAfterTimeout(Task<float> request, int timeoutSeconds, LogPtr log) {
  const double deadline = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (!request.IsCompleted() && CurrentClock().MonotonicSeconds() < deadline) co_yield NextFrame{};
  double undulation = 0;
  if (!request.IsCompleted())
    log->LogTrace("Get geoid height time out.");
  else if (request.IsFaulted() || request.IsCanceled())
    log->LogTrace("Get geoid failed.");
  else
    undulation = request.Result();
  co_yield undulation;
}

}  // namespace plom
