// How the scene gets its place: by the user, on the calibration's screens.
#pragma once

#include "CalibrationResult.h"
#include "MainScenePart.h"
#include "SceneObject.h"

namespace plom {

class Calibrations : public MainScenePart {
 public:
  // Unattended, the first position and the compass do, for scripts that begin in the scene.
  explicit Calibrations(bool isUnattended) : _isUnattended(isUnattended) {}

  void StartCalibration() { Start(MainSceneEvent::SceneCalibrationCancelRequested); }
  void StartCalibrationFromMap() { Start(MainSceneEvent::MapCalibrationCancelRequested); }
  void ResumeCalibration() { Start(_cancelationEvent); }  // after a link that was opened meanwhile
  void DestroyCalibrationSystem();
  void TrustCalibration();  // as far as the last calibration has told; only once it stands there

  bool IsFirstCalibrationWasDone() const;
  void CheckCalibration();   // the map was closed: whereto?
  void MeasureUserHeight();  // where tracking has found the ground

 private:
  void Start(MainSceneEvent cancelationEvent);
  void ShowScreen();
  void Finished(const CalibrationResult& result);
  void SetSceneShown(bool isShown) const;

  const bool _isUnattended;
  MainSceneEvent _cancelationEvent = MainSceneEvent::SceneCalibrationCancelRequested;
  std::optional<float> _heightBefore;  // the user's, which counts again unless he finishes
  Ref<SceneObject> _screen;
  CalibrationResult _result;
  bool _isHeightTold = false;
};

}  // namespace plom
