// What the organisation and the log learn of the user's place.
#pragma once

#include "LocationReport.h"
#include "MainScenePart.h"

namespace plom {

class LocationLog : public MainScenePart {
 public:
  void OnFirstFrame() override;

  void ChangeTimeRate();
  void WriteGnssDataToLog();

 private:
  void Start();
  void LogUserLocation();
  LocationReport DescribeLocation() const;

  Ref<class GnssManager> _gnssManager;
  Vector3 _previousLoggedUserLocation{0};
  double _timeRepeatRateLogUserLocation = 1;  // seconds
};

}  // namespace plom
