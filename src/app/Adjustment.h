// Corrections of the scene's position, heading and height, and the compass display.
#pragma once

#include "GeoCoordinate.h"
#include "MainScenePart.h"
#include "SceneObject.h"

namespace plom {

class Adjustment : public MainScenePart {
 public:
  // Called by the button "Adjust". Opens the screen for corrections by hand. But if the scene is clearly in the wrong
  // place, and FindAccuratePosition() returns a position, moves the scene by it instead. In that case, if tracking was
  // lost in the last 2 s, only shows a warning.
  void AdjustCalibration();
  std::optional<GeoCoordinate> FindAccuratePosition() const;  // by GNSS. Empty if there is no accurate, current fix
  void CreateAdjustCalibrationScreen();
  void DestroyAdjustCalibrationScreen();

  // Corrections by the user: degrees, centimetres, and metres to the right (x) and ahead (z).
  void RotationAdjustmentDone(float deltaRotation);
  void HeightAdjustmentDone(float deltaHeight);
  void PositionAdjustmentDone(const Vector3& deltaPosition);
  // Calls moveScene. If heights are corrected automatically, the camera keeps its height above the terrain.
  void MoveAlongTerrain(const std::function<void()>& moveScene);

  void ShowCompass();
  void SetCompassState(bool isEnabled);  // switches the compass on or off, by the user's option
  void HideCompass();

 private:
  void ConfirmScene();
  void AutoHeightAdjustmentDone(float height);
  Routine LiftScene(float drift, float userHeight);
  void FixElevation();
  float ExpectedHeight() const;  // of the camera above the ground, in metres
  bool IsPoleUsed() const;

  Ref<class AdjustmentCalibrationMenuController> _adjustmentScreen;
  Ref<SceneObject> _compass;
};

}  // namespace plom
