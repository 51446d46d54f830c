// Corrections of the scene's position, heading and height, and the compass display.
#pragma once

#include "GeoCoordinate.h"
#include "MainScenePart.h"
#include "SceneObject.h"

namespace plom {

class Adjustment : public MainScenePart {
 public:
  // Handles a tap on the button "Adjust". If the scene is clearly in the wrong place, and there is an accurate fix,
  // moves the scene so that the user is at the position of this fix. Otherwise lets the user correct the scene by hand.
  // If tracking is lost, or was interrupted in the last 2 s, shows a warning instead of moving the scene.
  void AdjustCalibration();
  // Returns the user's position by GNSS, or nothing if there is no accurate and current fix.
  std::optional<GeoCoordinate> FindAccurateGnssPosition() const;
  void CreateAdjustCalibrationScreen();
  void DestroyAdjustCalibrationScreen();

  // These functions apply a correction: a rotation in degrees, a change of height in centimetres, or a movement in
  // metres to the right (x) and ahead (z).
  void RotationAdjustmentDone(float deltaRotation);
  void HeightAdjustmentDone(float deltaHeight);
  void PositionAdjustmentDone(const Vector3& deltaPosition);
  // Calls moveScene, which must move the scene horizontally. If tracking corrects heights, then lifts or lowers the
  // scene, so that the camera keeps its height above the terrain.
  void MoveSceneAlongTerrain(const std::function<void()>& moveScene);

  void ShowCompass();
  void SetCompassState(bool isEnabled);  // shows or hides the compass, by the user's option
  void HideCompass();

 private:
  void MarkPlausibleSceneReliable();
  void AutoHeightAdjustmentDone(float height);  // height: from the ground to the camera, as measured, in metres
  Routine LiftScene(float verticalDrift, float userHeight);
  void FixElevation();                 // moves the scene's ground to the user's height below the camera
  float ExpectedCameraHeight() const;  // metres above the ground: the phone's height on the pole, or the user's height
  bool IsPoleUsed() const;

  Ref<class AdjustmentCalibrationMenuController> _adjustmentScreen;
  Ref<SceneObject> _compass;
};

}  // namespace plom
