// Requests a height that hardly changes while the user walks, once for each place. Uses the last result until there is
// a newer one.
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

  // name: the kind of height that is requested, as log messages call it.
  HeightDetector(HeightQuery query, Component* host, int timeoutSeconds, LogPtr log, std::string name);

  // Yields metres: the last result at once. If there is none yet, waits for the first one, and yields 0 after a timeout
  // or a failure.
  RoutineOf<double> Detect(const GeoCoordinate& location);

 private:
  struct Request {
    GeoCoordinate Location;
    Task<float> Outcome;
    int Number;           // counted from 1
    double FailedAt = 0;  // monotonic seconds
  };
  struct Height {
    int RequestNumber = 0;  // 0 if there is no result yet
    double Metres = 0;
  };
  bool CanReuseRequest(const GeoCoordinate& location) const;
  void StartRequest(const GeoCoordinate& location);
  static RoutineOf<double> GetLastHeight(std::shared_ptr<const Height> lastHeight);
  static RoutineOf<double> WaitForHeight(std::shared_ptr<const Height> lastHeight, Task<float> request,
                                         int timeoutSeconds, LogPtr log, std::string name);

  const HeightQuery _query;
  const Ref<Component> _host;
  const int _timeoutSeconds;
  const LogPtr _log;
  const std::string _name;
  const std::shared_ptr<FailureLogThrottle> _logThrottle = std::make_shared<FailureLogThrottle>();
  std::shared_ptr<Request> _lastRequest;
  const std::shared_ptr<Height> _lastHeight = std::make_shared<Height>();  // shared with the routines that wait for it
};

}  // namespace plom
