// Runs the calibration: it finds the user's position and heading, and the scene is placed by them.
#pragma once

#include "CalibrationResult.h"
#include "MainScenePart.h"
#include "SceneObject.h"

namespace plom {

class Calibrations : public MainScenePart {
 public:
  // With isUnattended, calibrates by the first fix and the compass, without a screen. For scripts and benchmarks.
  explicit Calibrations(bool isUnattended) : _isUnattended(isUnattended) {}

  void StartCalibration() { Start(MainSceneEvent::SceneCalibrationCancelRequested); }
  void StartCalibrationFromMap() { Start(MainSceneEvent::MapCalibrationCancelRequested); }
  void ResumeCalibration() { Start(_cancelationEvent); }  // restarts it after the screen for adding a company closes
  void DestroyCalibrationSystem();
  // Marks the scene's position and heading as reliable, unless the calibration could not find them. Call it after
  // SceneLoading::LoadScene().
  void TrustCalibration();

  bool IsFirstCalibrationWasDone() const;
  void CheckCalibration();   // when the map is closed: opens the scene, or the calibration if there was none yet
  void MeasureUserHeight();  // does nothing if tracking cannot measure it

 private:
  void Start(MainSceneEvent cancelationEvent);
  void ShowScreen();
  void CalibrationFinished(const CalibrationResult& result);
  void SetSceneVisible(bool isVisible) const;

  const bool _isUnattended;
  MainSceneEvent _cancelationEvent = MainSceneEvent::SceneCalibrationCancelRequested;
  std::optional<float> _previousUserHeight;  // restored unless the calibration is finished
  Ref<SceneObject> _calibrationObject;
  CalibrationResult _result;
  bool _isHeightReported = false;  // the user has been informed that the height was measured
};

}  // namespace plom
