// A panel over the scene for support staff: position, frame rate, heights, tracking, and a lamp for each kind of
// correction.
#pragma once

#include "CalibrationResult.h"
#include "Graphics2d.h"

namespace plom {

// A lamp that lights up for one second after a correction.
class DebugIndicatorController : public Component {
 public:
  Ref<ImageGraphic> LampImage;
  void ActivationIndicator();
};

class DebugInfoPanelController : public Component {
 public:
  Ref<DebugIndicatorController> UserRotationIndicator, UserHeightFromGnssIndicator, UserHeightFromArIndicator,
      UserPositionIndicator;

  void Show();
  void Hide();
  bool IsShown() const;

  void DisplayCurrentGeoPosition(const GnssDataViewModel& position) const;
  void DisplayScenePosition(const Vector3& position, float yawDegrees) const;
  void DisplayFps(float fps) const;
  void DisplayDistance(float distance) const;             // drift of the tracking in metres
  void DisplayRotation(float x, float y, float z) const;  // drift of the tracking in degrees
  void DisplayHeightInfo(float userHeight, float cameraHeight, float verticalDrift) const;  // metres
  void DisplayTrackingState(const std::string& trackingState, bool isTracking) const;

  // Each of these functions lights up a lamp for one second.
  void UserGeoPositionChangedIndicator() { UserPositionIndicator->ActivationIndicator(); }
  void UserHeightChangedFromGnssIndicator() { UserHeightFromGnssIndicator->ActivationIndicator(); }
  void UserHeightChangedFromArIndicator() { UserHeightFromArIndicator->ActivationIndicator(); }
  void UserRotationChangedIndicator() { UserRotationIndicator->ActivationIndicator(); }

  void OnEveryFrame() override;

 private:
  void ShowText(std::string_view path, std::string text) const;
  double _fpsMeasurementStart = 0;
  int _fpsFrameCount = 0;
};

void BuildDebugInfoPanel(SceneObject& root);

}  // namespace plom
