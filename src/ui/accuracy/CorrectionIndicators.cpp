#include "CorrectionIndicators.h"

#include "ThrowIfEmpty.h"

namespace plom {

void CorrectionIndicator::ActivationIndicator() {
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
  DisableIndicator();
  StopAllRoutines();
}

template <class... Arguments>
void LocationCorrectorsOrchestratorWrapper::PassOn(Event<Arguments...>& from, const Event<Arguments...>& to) {
  _subscriptions.push_back(from.Subscribe([this, &to](Arguments... arguments) {
    to.Invoke(arguments...);
    OnCorrection.Invoke();
  }));
}

LocationCorrectorsOrchestratorWrapper::LocationCorrectorsOrchestratorWrapper(
    const std::shared_ptr<ILocationCorrectorsOrchestrator>& orchestrator) {
  ThrowIfEmpty(orchestrator, "locationCorrectorsOrchestrator");
  PassOn(orchestrator->OnPositionCorrected, OnPositionCorrected);
  PassOn(orchestrator->OnDirectionCorrected, OnDirectionCorrected);
  PassOn(orchestrator->OnArHeightCorrected, OnArHeightCorrected);
  PassOn(orchestrator->OnGnssHeightCorrected, OnGnssHeightCorrected);
}

void CorrectionIndicatorsController::Initialize(LocationCorrectorsOrchestratorWrapper& corrections) {
  corrections.OnPositionCorrected.AddListener(this, [this] { PositionIndicator->ActivationIndicator(); });
  corrections.OnDirectionCorrected.AddListener(
      this, [this](double, const GnssData&) { DirectionIndicator->ActivationIndicator(); });
  corrections.OnArHeightCorrected.AddListener(this, [this](float) { ShowHeight(ArHeightIndicationColor); });
  corrections.OnGnssHeightCorrected.AddListener(this, [this] { ShowHeight(GnssHeightIndicationColor); });
}

void CorrectionIndicatorsController::ShowHeight(Colour colour) {
  HeightIndicator->HighlightedColor = colour;
  HeightIndicator->ActivationIndicator();
}

}  // namespace plom
