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
  return GetAnswer(_answer, _request->Outcome, _timeoutSeconds, _log);
}

// A failure counts for a while only, lest every fix asks again.
bool PlomGeoidUndulationDetector::MayServe(const GeoCoordinate& location) const {
  constexpr double THRESHOLD_METERS = 10;
  constexpr double PAUSE_AFTER_FAILURE_SECONDS = 10;
  if (!_request || !location.Equals(_request->Location, THRESHOLD_METERS)) return false;
  return !_request->Outcome.IsFaulted() ||
         CurrentClock().MonotonicSeconds() < _request->FailedAt + PAUSE_AFTER_FAILURE_SECONDS;
}

void PlomGeoidUndulationDetector::Ask(const GeoCoordinate& location) {
  const int number = _request ? _request->Number + 1 : 1;
  _request = std::make_shared<Request>(
      Request{location, AsTask<float>(_landscapeApiFacade->GetGeoidUndulationAtPoint(location)), number});
  _request->Outcome.ContinueWith(
      [request = std::weak_ptr(_request), answer = _answer, number, log = _log](const Task<float>& outcome) {
        if (outcome.IsFaulted()) {
          log->LogException(outcome.Exception());
          if (const auto failed = request.lock()) failed->FailedAt = CurrentClock().MonotonicSeconds();
        } else if (!outcome.IsCanceled() && number > answer->Request) {
          *answer = {number, outcome.Result()};
        }
      });
  RunCoroutine(_request->Outcome, *_host);
}

Routine PlomGeoidUndulationDetector::GetAnswer(std::shared_ptr<const Answer> answer, Task<float> request,
                                               int timeoutSeconds, LogPtr log) {
  const double deadline = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (answer->Request == 0 && !request.IsCompleted() && CurrentClock().MonotonicSeconds() < deadline)
    co_yield NextFrame{};
  if (answer->Request == 0) log->LogTrace(request.IsCompleted() ? "Get geoid failed." : "Get geoid height time out.");
  co_yield answer->Metres;
}

}  // namespace plom
