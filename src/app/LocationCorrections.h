// Runs the location correctors, which keep the scene in the right place while the user walks. Screens get the
// correctors' events and the height of the phone here.
#pragma once

#include "GnssAccuracyBubblesController.h"
#include "LocationCorrectorsOrchestrator.h"
#include "MainScenePart.h"

namespace plom {

class LocationCorrections : public MainScenePart {
 public:
  LocationCorrections();  // the component Positions must exist
  void OnFirstFrame() override;

  ILocationCorrectorsOrchestrator& Orchestrator() const { return *_correctorsOrchestrator; }
  // The accuracy bubbles of all screens use these two objects.
  LocationCorrectorsOrchestratorWrapper& CorrectionEvents() const { return *_correctionEvents; }
  const std::shared_ptr<GnssBubbleStateController>& BubbleState() const { return _gnssBubbleState; }

  void InitHeightCorrectionState();  // applies the options for heights
  // If the options require it, objects with an absolute height follow the receiver's heights, but only while it sends
  // any.
  void UpdateHeightSource();
  // Measures the phone's height by tracking. Empty while tracking is lost, or has found no surface below the phone.
  std::optional<PhoneHeight> MeasureRawHeight() const { return _correctorsOrchestrator->MeasureHeight(); }
  // The phone's height above the ground in metres. Empty if the measured height is missing or implausible.
  std::optional<float> MeasureHeight() const;
  void Calibrated() { _correctorsOrchestrator->Calibrated(); }
  void ResumeLocationCorrections() { _correctorsOrchestrator->Resume(); }
  void PauseLocationCorrections() { _correctorsOrchestrator->Pause(); }

 private:
  bool IsHeightCorrectionEnabled() const;  // true if tracking corrects heights
  void TrackingOriginChanged();
  bool StartWaitingForReceiver();  // returns false if the scene does not follow a receiver
  void MarkPositionUncertain();
  Routine RotateSceneToCompass();

  RoutineHandle _sceneRotationRoutine;
  std::shared_ptr<LocationCorrectorsOrchestrator> _correctorsOrchestrator;
  std::unique_ptr<LocationCorrectorsOrchestratorWrapper> _correctionEvents;
  std::shared_ptr<GnssBubbleStateController> _gnssBubbleState;
  static constexpr double NEVER = -std::numeric_limits<double>::infinity();
  double _lastGnssHeightTime = NEVER;  // monotonic seconds
};

}  // namespace plom
