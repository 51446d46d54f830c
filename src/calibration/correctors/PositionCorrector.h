// Corrects the user's position by the receiver's fixes. It moves the scene horizontally, or the camera while tracking
// is lost.
#pragma once

#include "GnssCorrector.h"

namespace plom {

class PositionCorrector : public GnssCorrector {
 public:
  PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                    ISceneManager* sceneManager, INtpProvider* ntpProvider);

  // Raised when a correction is due, even if the fix changes nothing. While tracking works, not raised if the user is
  // too far away to move the scene.
  Event<> PositionMeasured;
  Event<> BeforeStartCorrection;
  Event<> PositionCorrected;                                          // also raised if the scene must be reloaded
  Event<const GeoCoordinate& /*userLocation*/> ReloadSceneRequested;  // the user is too far away to move the scene

  // Ignores errors below 4 cm if the user stands still, and below 10 cm otherwise.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);

 private:
  void AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate);
  void MoveCameraAlongGround(const Vector3& shift);
};

}  // namespace plom
