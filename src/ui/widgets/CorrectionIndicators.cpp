/*
 * Passes corrections of the scene's alignment on to listeners and lights a lamp for each kind. The
 * wrapper hands every action to the orchestrator together with a step that raises a shared event,
 * which is how OnCorrection hears of different kinds. The controller subscribes its lamps through
 * the wrapper, and each lamp turns itself off again with a routine.
 */
#include "CorrectionIndicators.h"

namespace plom {

void CorrectionIndicator::ActivationIndicator() {
  // While the lamp is lit, its routine is still pending, so a second one must not start.
  if (_isActive || !Object().IsActive()) return;
  Indicator->SetTint(HighlightedColor);
  _isActive = true;
  StartRoutine(ResetIndicator(this));
}

Routine CorrectionIndicator::ResetIndicator(Ref<CorrectionIndicator> lamp) {
  co_yield Seconds{DISABLE_INDICATOR_TIME};
  lamp->DisableIndicator();
}

void CorrectionIndicator::DisableIndicator() {
  if (Indicator) Indicator->SetTint(DefaultColor);
  _isActive = false;
}

void CorrectionIndicator::OnDisabled() {
  // Stopping the routines also stops a pending reset. If _isActive stayed true, the lamp would
  // ignore every later activation.
  DisableIndicator();
  StopAllRoutines();
}

LocationCorrectorsOrchestratorWrapper::LocationCorrectorsOrchestratorWrapper(
    std::shared_ptr<ILocationCorrectorsOrchestrator> orchestrator)
    : _orchestrator(std::move(orchestrator)) {
  if (!_orchestrator) throw std::invalid_argument("Value cannot be null: locationCorrectorsOrchestrator");
}

void LocationCorrectorsOrchestratorWrapper::OnPositionCorrected(std::function<void()> action) {
  // The action runs before the shared event is raised. The lambda holds its own shared pointer to
  // the event, so it does not depend on the wrapper's lifetime. Kinds for which no action was
  // registered here do not reach OnCorrection.
  _orchestrator->OnPositionCorrected([action = std::move(action), any = _correctionEvent] {
    action();
    any->Invoke();
  });
}

void LocationCorrectorsOrchestratorWrapper::OnDirectionCorrected(std::function<void(double, const GnssData&)> action) {
  _orchestrator->OnDirectionCorrected(
      [action = std::move(action), any = _correctionEvent](double azimuth, const GnssData& fix) {
        action(azimuth, fix);
        any->Invoke();
      });
}

void LocationCorrectorsOrchestratorWrapper::OnArHeightCorrected(std::function<void(float)> action) {
  _orchestrator->OnArHeightCorrected([action = std::move(action), any = _correctionEvent](float height) {
    action(height);
    any->Invoke();
  });
}

void LocationCorrectorsOrchestratorWrapper::OnGnssHeightCorrected(std::function<void()> action) {
  _orchestrator->OnGnssHeightCorrected([action = std::move(action), any = _correctionEvent] {
    action();
    any->Invoke();
  });
}

void LocationCorrectorsOrchestratorWrapper::OnCorrection(std::function<void()> action) {
  _subscriptions.push_back(_correctionEvent->Subscribe(std::move(action)));
}

void CorrectionIndicatorsController::Initialize(
    const std::shared_ptr<LocationCorrectorsOrchestratorWrapper>& correctors) {
  if (!correctors) throw std::invalid_argument("Value cannot be null: locationCorrectorsOrchestratorWrapper");
  // The correctors outlive the screens that listen to them.
  const Ref<CorrectionIndicatorsController> self(this);
  correctors->OnPositionCorrected([self] {
    if (self) self->PositionIndicator->ActivationIndicator();
  });
  correctors->OnDirectionCorrected([self](double, const GnssData&) {
    if (self) self->DirectionIndicator->ActivationIndicator();
  });
  correctors->OnArHeightCorrected([self](float) {
    if (self) self->ShowHeight(self->ArHeightIndicationColor);
  });
  correctors->OnGnssHeightCorrected([self] {
    if (self) self->ShowHeight(self->GnssHeightIndicationColor);
  });
}

void CorrectionIndicatorsController::ShowHeight(Colour colour) {
  // Both kinds of height share one lamp, and only the colour tells them apart. It has to be set
  // first, because ActivationIndicator reads it.
  HeightIndicator->HighlightedColor = colour;
  HeightIndicator->ActivationIndicator();
}

}  // namespace plom
