// Keeps the user's place in the scene on the receiver's, by moving the scene sideways; while tracking is lost, by
// moving the camera.
#pragma once

#include "GnssCorrector.h"

namespace plom {

class PositionCorrector : public GnssCorrector {
 public:
  PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                    ISceneManager* sceneManager, INtpProvider* ntpProvider);

  Event<> PlaceMeasured;  // a fix has told where the user is; what is wrong is corrected now, but for a far scene
  Event<> BeforeStartCorrection;
  Event<> PositionCorrected;                                          // or asked for the scene to be loaded anew
  Event<const GeoCoordinate& /*userLocation*/> ReloadSceneRequested;  // he is too far away to move the scene

  // Leaves errors alone that are small for a user who walks or stands.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);

 private:
  void AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate);
  void ShiftCamera(const Vector3& way);
};

}  // namespace plom
