#include "HeightDetector.h"

#include "Clock.h"
#include "ErrorReason.h"
#include "RetryPause.h"
#include "SignedIn.h"
#include "ThrowIfEmpty.h"

namespace plom {

HeightDetector::HeightDetector(HeightQuery question, Component* host, int timeoutSeconds, LogPtr log, std::string name)
    : _question(std::move(question)),
      _host(host),
      _timeoutSeconds(timeoutSeconds),
      _log(std::move(log)),
      _name(std::move(name)) {
  ThrowIfEmpty(host, "host");
}

RoutineOf<double> HeightDetector::Detect(const GeoCoordinate& location) {
  if (!IsSignedIn()) return GetKnown(_answer);
  if (!MayServe(location)) Ask(location);
  return GetAnswer(_answer, _request->Outcome, _timeoutSeconds, _log, _name);
}

// A failure counts for a while only, lest every fix asks again.
bool HeightDetector::MayServe(const GeoCoordinate& location) const {
  constexpr double THRESHOLD_METERS = 10;
  if (!_request || !location.Equals(_request->Location, THRESHOLD_METERS)) return false;
  return !_request->Outcome.IsFaulted() ||
         CurrentClock().MonotonicSeconds() < _request->FailedAt + RetryPause::FIRST_SECONDS;
}

void HeightDetector::Ask(const GeoCoordinate& location) {
  const int number = _request ? _request->Number + 1 : 1;
  _request = std::make_shared<Request>(Request{location, _question(location), number});
  _request->Outcome.ContinueWith([request = std::weak_ptr(_request), answer = _answer, number, log = _log,
                                  failures = _failures](const Task<float>& outcome) {
    if (outcome.IsFaulted()) {
      if (failures->ShouldLog(MessageOf(outcome.Exception()))) log->LogException(outcome.Exception());
      if (const auto failed = request.lock()) failed->FailedAt = CurrentClock().MonotonicSeconds();
    } else if (!outcome.IsCanceled() && number > answer->Request) {
      *answer = {number, outcome.Result()};
    }
  });
  RunCoroutine(_request->Outcome, *_host);
}

RoutineOf<double> HeightDetector::GetKnown(std::shared_ptr<const Answer> answer) { co_yield answer->Metres; }

RoutineOf<double> HeightDetector::GetAnswer(std::shared_ptr<const Answer> answer, Task<float> request,
                                            int timeoutSeconds, LogPtr log, std::string name) {
  const double deadline = CurrentClock().MonotonicSeconds() + timeoutSeconds;
  while (answer->Request == 0 && !request.IsCompleted() && CurrentClock().MonotonicSeconds() < deadline)
    co_yield NextFrame{};
  if (answer->Request == 0)
    log->LogTraceFormat("Get {0} {1}.", name, request.IsCompleted() ? "failed" : "height time out");
  co_yield answer->Metres;
}

}  // namespace plom
