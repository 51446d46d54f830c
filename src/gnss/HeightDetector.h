// Requests a height at a location, such as the geoid's height, and caches the result. Requests the height again if a
// location is 10 m or more from the last one. Until the response arrives, the cached height is used.
#pragma once

#include <functional>

#include "Component.h"
#include "FailureLogThrottle.h"
#include "GeoCoordinate.h"
#include "Task.h"

namespace plom {

class HeightDetector {
 public:
  static constexpr int DEFAULT_TIMEOUT_SECONDS = 1;
  using HeightQuery = std::function<Task<float>(const GeoCoordinate& location)>;

  // heightKind: names the requested height in log messages.
  HeightDetector(HeightQuery requestHeight, Component* host, int timeoutSeconds, LogPtr log, std::string heightKind);

  // Yields the cached height in metres. If there is none yet, waits for the response, and yields 0 after a failure or a
  // timeout. Sends no request if nobody is signed in.
  RoutineOf<double> Detect(const GeoCoordinate& location);

 private:
  struct Request {
    GeoCoordinate Location;
    Task<float> HeightTask;
    int RequestNumber;    // counted from 1
    double FailedAt = 0;  // monotonic seconds
  };
  struct Height {
    int RequestNumber = 0;  // of the request that has returned Metres; 0 before the first result
    double Metres = 0;
  };
  bool CanReuseRequest(const GeoCoordinate& location) const;
  void StartRequest(const GeoCoordinate& location);
  static RoutineOf<double> YieldCachedHeight(std::shared_ptr<const Height> cachedHeight);
  static RoutineOf<double> WaitForHeight(std::shared_ptr<const Height> cachedHeight, Task<float> heightTask,
                                         int timeoutSeconds, LogPtr log, std::string heightKind);

  const HeightQuery _requestHeight;
  const Ref<Component> _host;
  const int _timeoutSeconds;
  const LogPtr _log;
  const std::string _heightKind;
  const std::shared_ptr<FailureLogThrottle> _logThrottle = std::make_shared<FailureLogThrottle>();
  std::shared_ptr<Request> _lastRequest;
  const std::shared_ptr<Height> _cachedHeight = std::make_shared<Height>();  // shared with the waiting routines
};

}  // namespace plom
