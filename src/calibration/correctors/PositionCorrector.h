// Keeps the user's place in the scene on the receiver's, by moving the scene sideways; while tracking is lost, by
// moving the camera.
#pragma once

#include "GnssCorrector.h"

namespace plom {

class PositionCorrector : public GnssCorrector {
 public:
  PositionCorrector(std::shared_ptr<ITimeMachine> timeMachine, IUserLocationManager* userLocationManager,
                    ISceneManager* sceneManager, INtpProvider* ntpProvider);

  Event<> BeforeStartCorrection;
  Event<> PositionCorrected;                                          // or asked for the scene to be loaded anew
  Event<const GeoCoordinate& /*userLocation*/> ReloadSceneRequested;  // he is too far away to move the scene

  // Leaves errors alone that are small for a user who walks or stands.
  void Correct(const GnssData& gnssData, float timing, bool isDistanceThresholdEnabled, PositionCorrectionMode mode);

  // A camera that has lost its way stands still. From now on it is led through the scene, with its session's origin.
  void LeadCamera();
  bool IsCameraLed() const { return _sessionBefore.has_value(); }
  // The camera knows its way again, and all stands as before. In poor light, or where tracking begins anew, it goes on
  // from where it was led to instead: whichever is nearer to its last place.
  void LeaveCamera(const Vector3& lastPlace);

 private:
  void AllignPlacemarksRoot(const GeoCoordinate& currentUserGeoCoordinate);
  void MoveCamera(const Vector3& way);

  std::optional<Vector3> _sessionBefore;  // where the origin was until the camera was led
};

}  // namespace plom
