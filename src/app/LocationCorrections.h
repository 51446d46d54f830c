// What keeps the scene in its place while the user walks, and what tells the screens of it.
#pragma once

#include "GnssAccuracyBubblesController.h"
#include "LocationCorrectorsOrchestrator.h"
#include "MainScenePart.h"

namespace plom {

class LocationCorrections : public MainScenePart {
 public:
  LocationCorrections();  // for the Positions that are there already
  void OnFirstFrame() override;

  ILocationCorrectorsOrchestrator& Orchestrator() const { return *_orchestrator; }
  // For the accuracy bubbles of all screens.
  LocationCorrectorsOrchestratorWrapper& CorrectionEvents() const { return *_wrapper; }
  const std::shared_ptr<GnssBubbleStateController>& BubbleState() const { return _bubbleState; }

  void InitHeightCorrectionState();  // from the options
  // What has an absolute height follows the receiver's heights only while it tells any.
  void UpdateHeightSource();
  // None while tracking sees nothing below the phone.
  std::optional<PhoneHeight> MeasureRawHeight() const { return _orchestrator->MeasureHeight(); }
  // Metres of the phone above the ground, where that can be believed.
  std::optional<float> MeasureHeight() const;
  void Calibrated() { _orchestrator->Calibrated(); }
  void ResumeLocationCorrections() { _orchestrator->Resume(); }
  void PauseLocationCorrections() { _orchestrator->Pause(); }

 private:
  bool IsGroundMeasured() const;  // by tracking; not while the height is fixed, as on a pole
  void TrackingOriginChanged();
  bool AwaitReceiver();  // false: the scene does not follow a receiver
  void MarkPositionUncertain();
  Routine TurnToCompass();

  RoutineHandle _turning;
  std::shared_ptr<LocationCorrectorsOrchestrator> _orchestrator;
  std::unique_ptr<LocationCorrectorsOrchestratorWrapper> _wrapper;
  std::shared_ptr<GnssBubbleStateController> _bubbleState;
  static constexpr double NEVER = -std::numeric_limits<double>::infinity();
  double _heightToldAt = NEVER;  // by the receiver: monotonic seconds
};

}  // namespace plom
