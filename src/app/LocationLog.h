// Sends the user's location to the organisation's telemetry while the user moves. Writes the newest fix to the log when
// the user requests this in the debug menu.
#pragma once

#include "LocationReport.h"
#include "MainScenePart.h"

namespace plom {

class LocationLog : public MainScenePart {
 public:
  void OnFirstFrame() override;

  void ChangeTimeRate();  // switches between one report a second and about three
  void WriteGnssDataToLog();

 private:
  void Start();
  void LogUserLocation();
  LocationReport CreateLocationReport() const;

  Ref<class GnssManager> _gnssManager;
  Vector3 _previousLoggedUserLocation{0};
  double _timeRepeatRateLogUserLocation = 1;  // seconds between two reports
};

}  // namespace plom
