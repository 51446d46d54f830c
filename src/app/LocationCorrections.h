// Runs the location correctors, which keep the scene in the right place while the user walks. Also measures the phone's
// height, and provides the correctors' events.
#pragma once

#include "GnssAccuracyBubblesController.h"
#include "LocationCorrectorsOrchestrator.h"
#include "MainScenePart.h"

namespace plom {

class LocationCorrections : public MainScenePart {
 public:
  LocationCorrections();  // needs the component Positions
  void OnFirstFrame() override;

  ILocationCorrectorsOrchestrator& CorrectorsOrchestrator() const { return *_correctorsOrchestrator; }
  // The accuracy bubbles of all screens share these two objects: the correctors' events, and the state of the bubbles.
  LocationCorrectorsOrchestratorWrapper& CorrectionEvents() const { return *_correctionEvents; }
  const std::shared_ptr<GnssBubbleStateController>& BubbleState() const { return _gnssBubbleState; }

  void InitHeightCorrectionState();  // applies the user's options for the correction of heights
  // Selects how objects with an absolute height are corrected:
  // - by the receiver's heights, if the user has chosen this, and the receiver has sent a height in the last 10 s
  // - otherwise together with the ground
  void UpdateAbsoluteHeightSource();
  // Measures the phone's height by tracking, and does not check if the result is plausible. Empty while tracking is
  // lost, or if tracking has found no surface below the phone.
  std::optional<PhoneHeight> MeasureUncheckedPhoneHeight() const {
    return _correctorsOrchestrator->MeasurePhoneHeight();
  }
  // The phone's height above the ground in metres. Empty if the measured height is missing or implausible.
  std::optional<float> MeasurePhoneHeight() const;
  void OnCalibrated() { _correctorsOrchestrator->OnCalibrated(); }
  void ResumeLocationCorrections() { _correctorsOrchestrator->Resume(); }
  void PauseLocationCorrections() { _correctorsOrchestrator->Pause(); }

 private:
  bool IsHeightCorrectionEnabled() const;  // true if tracking corrects heights
  void HandleNewTrackingOrigin();
  bool StartWaitingForFix();  // returns false if the scene does not follow a receiver
  void ReportUncertainPosition();
  Routine RotateSceneToCompass();

  RoutineHandle _sceneRotationRoutine;
  std::shared_ptr<LocationCorrectorsOrchestrator> _correctorsOrchestrator;
  std::unique_ptr<LocationCorrectorsOrchestratorWrapper> _correctionEvents;
  std::shared_ptr<GnssBubbleStateController> _gnssBubbleState;
  static constexpr double NEVER = -std::numeric_limits<double>::infinity();
  double _lastGnssHeightAt = NEVER;  // monotonic seconds
};

}  // namespace plom
