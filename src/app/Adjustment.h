// Moving and turning the scene by hand, its height above the ground, and the compass display.
#pragma once

#include "GeoCoordinate.h"
#include "MainScenePart.h"
#include "SceneObject.h"

namespace plom {

class Adjustment : public MainScenePart {
 public:
  // By the receiver, where the scene is clearly wrong and the fix a good one of now; else by hand.
  void AdjustCalibration();
  std::optional<GeoCoordinate> MeasuredPlace() const;  // to which one touch puts him
  void CreateAdjustCalibrationScreen();
  void DestroyAdjustCalibrationScreen();

  // How the user corrects the scene: degrees, centimetres, and metres to the right and ahead.
  void RotationAdjustmentDone(float deltaRotation);
  void HeightAdjustmentDone(float deltaHeight);
  void PositionAdjustmentDone(const Vector3& deltaPosition);
  // Where heights are corrected by themselves, the camera keeps its own above the terrain.
  void MoveAlongTerrain(const std::function<void()>& moveScene);

  void ShowCompass();
  void SetCompassState(bool state);  // as the option has it
  void HideCompass();

 private:
  void ConfirmScene();
  void AutoHeightAdjustmentDone(float height);
  Routine LiftScene(float drift, float height);
  void FixElevation();
  float ExpectedHeight() const;
  bool IsPoleUsed() const;

  Ref<class AdjustmentCalibrationMenuController> _screen;
  Ref<SceneObject> _compass;
};

}  // namespace plom
