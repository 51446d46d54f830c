// Asks the backend for the geoid's height, once for every place. It hardly changes on a walk, so that the last answer
// holds until there is a newer one.
#pragma once

#include "Component.h"
#include "IGeoidUndulationDetector.h"
#include "ILandscapeApiFacade.h"
#include "Task.h"

namespace plom {

class PlomGeoidUndulationDetector : public IGeoidUndulationDetector {
 public:
  static constexpr int DEFAULT_TIMEOUT_SECONDS = 1;

  PlomGeoidUndulationDetector(std::shared_ptr<ILandscapeApiFacade> landscapeApiFacade, Component* host,
                              int timeOutSeconds = DEFAULT_TIMEOUT_SECONDS);

  // At once when there has been an answer. Whoever waits in vain for the first one gets 0.
  Routine DetectUndulation(const GeoCoordinate& location) override;

 private:
  struct Request {
    GeoCoordinate Location;
    Task<float> Outcome;
    int Number;           // counted from 1
    double FailedAt = 0;  // monotonic seconds
  };
  struct Answer {
    int Request = 0;  // whose it is; 0: there is none yet
    double Metres = 0;
  };
  bool MayServe(const GeoCoordinate& location) const;
  void Ask(const GeoCoordinate& location);
  static Routine GetAnswer(std::shared_ptr<const Answer> answer, Task<float> request, int timeoutSeconds, LogPtr log);

  const std::shared_ptr<ILandscapeApiFacade> _landscapeApiFacade;
  const Ref<Component> _host;
  const int _timeoutSeconds;
  const LogPtr _log;
  std::shared_ptr<Request> _request;                                   // the last one
  const std::shared_ptr<Answer> _answer = std::make_shared<Answer>();  // shared with whoever waits
};

}  // namespace plom
