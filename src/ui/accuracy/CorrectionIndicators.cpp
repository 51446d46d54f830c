/*
 * Relays the correctors' events and lights a lamp for the kind of correction that took place. The
 * wrapper raises the orchestrator's events again as its own, CorrectionIndicatorsController
 * listens to them, and a routine in CorrectionIndicator switches the lamp off after a delay. Both
 * height events share one lamp and differ only in colour.
 */
#include "CorrectionIndicators.h"

#include "ThrowIfEmpty.h"

namespace plom {

void CorrectionIndicator::ActivationIndicator() {
  // A new correction does not prolong the light. With corrections at 0 s and 0.6 s, the lamp still
  // goes out at 1 s.
  if (_isActive || !Object().IsActive()) return;
  LampImage->SetTint(HighlightedColor);
  _isActive = true;
  StartRoutine(ResetIndicator(this));
}

Routine CorrectionIndicator::ResetIndicator(Ref<CorrectionIndicator> indicator) {
  co_yield Seconds{DISABLE_INDICATOR_TIME};
  indicator->DisableIndicator();
}

void CorrectionIndicator::DisableIndicator() {
  if (LampImage) LampImage->SetTint(DefaultColor);
  _isActive = false;
}

// The waiting routine must be stopped too. If the lamp was lit at 0 s, hidden, and lit again at
// 0.5 s, the old routine would switch it off at 1 s, after only half a second.
void CorrectionIndicator::OnDisabled() {
  DisableIndicator();
  StopAllRoutines();
}

template <class... Arguments>
void LocationCorrectorsOrchestratorWrapper::Forward(Event<Arguments...>& source, const Event<Arguments...>& target) {
  // The lambda refers to this object and to one of its events, so the subscription is kept in the
  // object, which cannot be copied.
  _correctorSubscriptions.push_back(source.Subscribe([this, &target](Arguments... arguments) {
    target.Invoke(arguments...);
    OnCorrection.Invoke();
  }));
}

LocationCorrectorsOrchestratorWrapper::LocationCorrectorsOrchestratorWrapper(
    const std::shared_ptr<ILocationCorrectorsOrchestrator>& orchestrator) {
  ThrowIfEmpty(orchestrator, "locationCorrectorsOrchestrator");
  Forward(orchestrator->OnPositionCorrected, OnPositionCorrected);
  Forward(orchestrator->OnDirectionCorrected, OnDirectionCorrected);
  Forward(orchestrator->OnArHeightCorrected, OnArHeightCorrected);
  Forward(orchestrator->OnGnssHeightCorrected, OnGnssHeightCorrected);
}

void CorrectionIndicatorsController::Initialize(LocationCorrectorsOrchestratorWrapper& correctionEvents) {
  correctionEvents.OnPositionCorrected.AddListener(this, [this] { PositionIndicator->ActivationIndicator(); });
  correctionEvents.OnDirectionCorrected.AddListener(
      this, [this](double, const GnssData&) { DirectionIndicator->ActivationIndicator(); });
  correctionEvents.OnArHeightCorrected.AddListener(this,
                                                   [this](float) { ActivateHeightIndicator(ArHeightIndicationColor); });
  correctionEvents.OnGnssHeightCorrected.AddListener(this,
                                                     [this] { ActivateHeightIndicator(GnssHeightIndicationColor); });
}

void CorrectionIndicatorsController::ActivateHeightIndicator(Colour colour) {
  // The colour must be set first, because ActivationIndicator() reads it when it lights the lamp.
  // A lamp that is still lit keeps the colour of the earlier correction.
  HeightIndicator->HighlightedColor = colour;
  HeightIndicator->ActivationIndicator();
}

}  // namespace plom
