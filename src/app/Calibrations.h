// Runs the calibration, which finds the user's position and heading. The scene is then loaded and placed there.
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
  void RestartCalibration() { Start(_cancelationEvent); }  // after the user has tried to add a company
  void DestroyCalibrationSystem();
  // Marks the scene's position and heading as reliable if the calibration has found them, otherwise as uncertain. Call
  // this after SceneLoading::LoadScene().
  void SetSceneReliability();

  bool IsFirstCalibrationWasDone() const;
  void CheckCalibration();         // opens the scene or, if there was no calibration yet, the calibration
  void StoreMeasuredUserHeight();  // does nothing if the measured height is missing or implausible

 private:
  void Start(MainSceneEvent cancelationEvent);
  void OpenCalibrationScreen();
  void CalibrationFinished(const CalibrationResult& result);
  void SetSceneVisible(bool isVisible) const;

  const bool _isUnattended;
  MainSceneEvent _cancelationEvent = MainSceneEvent::SceneCalibrationCancelRequested;
  std::optional<float> _previousUserHeight;  // restored if the calibration ends without a result
  Ref<SceneObject> _calibrationObject;
  CalibrationResult _calibrationResult;
  bool _isHeightMessageShown = false;  // the message about the measured height appears only once per calibration
};

}  // namespace plom
