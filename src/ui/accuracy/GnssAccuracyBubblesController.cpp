#include "GnssAccuracyBubblesController.h"

#include "LogManager.h"
#include "Scene.h"
#include "ThrowIfEmpty.h"

namespace plom {

GnssBubbleStateController::GnssBubbleStateController(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                                     IGnssManager* gnssManager)
    : _data(std::make_shared<LocationDataProvider>(std::move(geoidUndulationDetector),
                                                   gnssManager ? gnssManager : &SingletonOf<IGnssManager>())) {}

void GnssBubbleStateController::ChangeLocationDataSource() {
  _mode = _mode == LocationProviderMode::Internal ? LocationProviderMode::MockMode : LocationProviderMode::Internal;
  OnLocationDataSourceChanged.Invoke(_mode);
}

GnssAccuracyBubblesController::GnssAccuracyBubblesController()
    : _log(LogManager::GetLogger<GnssAccuracyBubblesController>()) {}

void GnssAccuracyBubblesController::Initialize(
    LocationCorrectorsOrchestratorWrapper& locationCorrectorsOrchestratorWrapper, MeasurementSystem system,
    const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController) {
  ThrowIfEmpty(gnssBubbleStateController, "gnssBubbleStateController");
  _gnssBubbleStateController = gnssBubbleStateController;
  SetMeasurementSystem(system);
  const auto bubbles = Bubbles();
  for (std::size_t i = 0; i < bubbles.size(); ++i) {
    AbstractAccuracyGnssIndicator& bubble = *bubbles[i];
    bubble.Initialize(gnssBubbleStateController->Data());
    const auto nextType = static_cast<GnssBubbles>((i + 1) % bubbles.size());
    bubble.Object().Get<Button>()->Clicked.AddListener(this, [this, nextType] { ChangeActiveBubble(nextType); });
    if (bubbles[i] == SimpleBubble) continue;  // it always shows the latest fix, and no corrections
    bubble.Object().GetInChildren<CorrectionIndicatorsController>(true)->Initialize(
        locationCorrectorsOrchestratorWrapper);
    bubble.SetLocationProviderMode(gnssBubbleStateController->LocationMode());
    gnssBubbleStateController->OnLocationDataSourceChanged.AddListener(
        &bubble, &AbstractAccuracyGnssIndicator::SetLocationProviderMode);
  }
}

std::array<Ref<AbstractAccuracyGnssIndicator>, 3> GnssAccuracyBubblesController::Bubbles() const {
  return {SimpleBubble, ReducedDetailedBubble, ExpandedDetailedBubble};
}

void GnssAccuracyBubblesController::SetMeasurementSystem(MeasurementSystem system) {
  for (const auto& bubble : Bubbles()) bubble->ChangeMeasurementSystem(system);
}

void GnssAccuracyBubblesController::ShowOnlyBubble(std::optional<GnssBubbles> visibleType) {
  const auto bubbles = Bubbles();
  for (std::size_t i = 0; i < bubbles.size(); ++i)
    bubbles[i]->Object().SetActive(visibleType == static_cast<GnssBubbles>(i));
}

void GnssAccuracyBubblesController::SetAccuracyBubblesVisible(bool state) {
  ShowOnlyBubble(state ? std::optional(GnssBubbles::Simple) : std::nullopt);
  _isEnabled = state;
}

void GnssAccuracyBubblesController::ChangeActiveBubble(GnssBubbles newActiveBubble) {
  if (!_isEnabled)
    return _log->LogWarning(
        "You try to change gnss bubble type when object is disabled, use SetAccuracyBubblesVisible method to activate "
        "bubble.");
  ShowOnlyBubble(newActiveBubble);
  _currentIndicator = newActiveBubble;
  IndicatorTypeChanged.Invoke(newActiveBubble);
}

}  // namespace plom
