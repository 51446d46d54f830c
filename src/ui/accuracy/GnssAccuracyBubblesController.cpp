/*
 * Connects the three bubbles of a screen to the shared state and to the correction events, and
 * switches between them. Initialize() has to come first, as it gives the bubbles their data
 * provider and their tap handlers. SetAccuracyBubblesVisible() then turns the group on, and only
 * after that does a tap lead through ChangeActiveBubble() to the next bubble. A change of the
 * location source goes through GnssBubbleStateController, whose event reaches the bubbles that
 * follow it.
 */
#include "GnssAccuracyBubblesController.h"

#include "LogManager.h"
#include "Scene.h"
#include "ThrowIfEmpty.h"

namespace plom {

// The scene's manager is looked up right here if none is passed, so it must already exist at this
// time.
GnssBubbleStateController::GnssBubbleStateController(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                                     IGnssManager* gnssManager)
    : _bubbleDataProvider(std::make_shared<LocationDataProvider>(
          std::move(geoidUndulationDetector), gnssManager ? gnssManager : &SingletonOf<IGnssManager>())) {}

// Switches back and forth between Internal and MockMode. The field is set before the event is
// raised, so listeners that call LocationMode() get the new value.
void GnssBubbleStateController::ChangeLocationDataSource() {
  _locationDataSource = _locationDataSource == LocationProviderMode::Internal ? LocationProviderMode::MockMode
                                                                              : LocationProviderMode::Internal;
  OnLocationDataSourceChanged.Invoke(_locationDataSource);
}

GnssAccuracyBubblesController::GnssAccuracyBubblesController()
    : _log(LogManager::GetLogger<GnssAccuracyBubblesController>()) {}

void GnssAccuracyBubblesController::Initialize(
    LocationCorrectorsOrchestratorWrapper& locationCorrectorsOrchestratorWrapper, MeasurementSystem system,
    const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController) {
  ThrowIfEmpty(gnssBubbleStateController, "gnssBubbleStateController");
  _gnssBubbleStateController = gnssBubbleStateController;
  SetMeasurementSystem(system);
  const auto bubbles = AllBubbles();
  for (std::size_t i = 0; i < bubbles.size(); ++i) {
    AbstractAccuracyGnssIndicator& bubble = *bubbles[i];
    bubble.Initialize(gnssBubbleStateController->BubbleDataProvider());
    // The remainder closes the circle: the bubbles at index 0, 1 and 2 lead to 1, 2 and 0.
    const auto nextBubbleType = static_cast<GnssBubbles>((i + 1) % bubbles.size());
    bubble.Object().Get<Button>()->Clicked.AddListener(this,
                                                       [this, nextBubbleType] { ChangeActiveBubble(nextBubbleType); });
    if (bubbles[i] == SimpleBubble) continue;  // the simple bubble has no lamps, and always shows the latest fix
    bubble.Object().GetInChildren<CorrectionIndicatorsController>(true)->Initialize(
        locationCorrectorsOrchestratorWrapper);
    // The event reports only later changes, so the bubble first takes over the mode that is
    // already set.
    bubble.SetLocationProviderMode(gnssBubbleStateController->LocationMode());
    gnssBubbleStateController->OnLocationDataSourceChanged.AddListener(
        &bubble, &AbstractAccuracyGnssIndicator::SetLocationProviderMode);
  }
}

// The order must match the values of GnssBubbles, because Initialize() and ShowOnlyBubble()
// convert between index and enum value.
std::array<Ref<AbstractAccuracyGnssIndicator>, 3> GnssAccuracyBubblesController::AllBubbles() const {
  return {SimpleBubble, ReducedDetailedBubble, ExpandedDetailedBubble};
}

// The bubbles only store the system, so a visible text changes with its next update.
void GnssAccuracyBubblesController::SetMeasurementSystem(MeasurementSystem system) {
  for (const auto& bubble : AllBubbles()) bubble->ChangeMeasurementSystem(system);
}

// An empty optional equals no enum value, so std::nullopt hides all three bubbles.
void GnssAccuracyBubblesController::ShowOnlyBubble(std::optional<GnssBubbles> visibleBubble) {
  const auto bubbles = AllBubbles();
  for (std::size_t i = 0; i < bubbles.size(); ++i)
    bubbles[i]->Object().SetActive(visibleBubble == static_cast<GnssBubbles>(i));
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
  // The bubble and the field are changed before the event, so its listeners already find the new
  // type in CurrentIndicatorType().
  ShowOnlyBubble(newActiveBubble);
  _currentIndicator = newActiveBubble;
  IndicatorTypeChanged.Invoke(newActiveBubble);
}

}  // namespace plom
