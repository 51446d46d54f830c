// Keeps the user's place in the scene on the receiver's, by moving the scene sideways.
#pragma once

#include "GnssCorrector.h"

namespace plom {

class PositionCorrector : public GnssCorrector {
 public:
  PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine,
                    std::shared_ptr<IAntennaOffsetDetector> antennaOffsetDetector,
                    IUserLocationManager* userLocationManager, ISceneManager* sceneManager, INtpProvider* ntpProvider);

  Event<> BeforeStartCorrection;
  Event<> PositionCorrected;                                          // or asked for the scene to be loaded anew
  Event<const GeoCoordinate& /*userLocation*/> ReloadSceneRequested;  // he is too far away to move the scene

  // Leaves errors alone that are small for a user who walks or stands.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);

 private:
  void AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate);
};

}  // namespace plom
