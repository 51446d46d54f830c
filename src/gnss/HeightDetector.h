// Asks for a height that hardly changes on a walk, once for every place: the last answer holds until there is a newer
// one.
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

  // The name of what it asks for is for the log.
  HeightDetector(HeightQuery question, Component* host, int timeoutSeconds, LogPtr log, std::string name);

  // Yields metres: at once when there has been an answer. Whoever waits in vain for the first one gets 0.
  RoutineOf<double> Detect(const GeoCoordinate& location);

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
  static RoutineOf<double> GetKnown(std::shared_ptr<const Answer> answer);
  static RoutineOf<double> GetAnswer(std::shared_ptr<const Answer> answer, Task<float> request, int timeoutSeconds,
                                     LogPtr log, std::string name);

  const HeightQuery _question;
  const Ref<Component> _host;
  const int _timeoutSeconds;
  const LogPtr _log;
  const std::string _name;
  const std::shared_ptr<FailureLogThrottle> _failures = std::make_shared<FailureLogThrottle>();
  std::shared_ptr<Request> _request;                                   // the last one
  const std::shared_ptr<Answer> _answer = std::make_shared<Answer>();  // shared with whoever waits
};

}  // namespace plom
