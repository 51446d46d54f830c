// Asks the backend for the geoid's height, once for every place.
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

  // Whoever has waited for the time-out gets 0; the request goes on and answers the next one near by.
  Routine DetectUndulation(const GeoCoordinate& location) override;

 private:
  struct Request {
    GeoCoordinate Location;
    Task<float> Answer;
    double FailedAt = 0;  // monotonic seconds
  };
  bool MayServe(const GeoCoordinate& location) const;
  void Ask(const GeoCoordinate& location);
  static Routine GetResultAfterTimeout(Task<float> request, int timeoutSeconds, LogPtr log);

  const std::shared_ptr<ILandscapeApiFacade> _landscapeApiFacade;
  const Ref<Component> _host;
  const int _timeoutSeconds;
  const LogPtr _log;
  std::shared_ptr<Request> _request;  // the last one
};

}  // namespace plom
