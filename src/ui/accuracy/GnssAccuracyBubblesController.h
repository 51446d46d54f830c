// The accuracy bubble of a screen: a tap on it shows the next, more detailed one. Built by AddAccuracyBubbles.
#pragma once

#include "AccuracyBubbles.h"
#include "CorrectionIndicators.h"

namespace plom {

enum class GnssBubbles { Simple, SimpleWithDeviceName, Detailed };
PLOM_DESCRIBE_ENUM(GnssBubbles, Simple, SimpleWithDeviceName, Detailed)

// What the bubbles of all screens share; one for the application.
class GnssBubbleStateController {
 public:
  // Shows the application's own fixes, or those of another source.
  explicit GnssBubbleStateController(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                     IGnssManager* gnssManager = nullptr);

  Event<LocationProviderMode> OnLocationDataSourceChanged;
  LocationProviderMode LocationMode() const { return _mode; }
  void ChangeLocationDataSource();  // to the next mode
  Ref<SceneObject> OpenBubble;      // the one that was opened last for more than the accuracy, or none
  const std::shared_ptr<const LocationDataProvider>& Data() const { return _data; }

 private:
  const std::shared_ptr<const LocationDataProvider> _data;
  LocationProviderMode _mode = LocationProviderMode::Internal;
};

// Nothing is shown until SetAccuracyBubblesVisible.
class GnssAccuracyBubblesController : public Component {
 public:
  GnssAccuracyBubblesController();
  static constexpr float MAX_WIDTH = 186;  // canvas units: between the buttons of a narrow phone

  Ref<AbstractAccuracyGnssIndicator> SimpleBubble, ReducedDetailedBubble, ExpandedDetailedBubble;
  Event<GnssBubbles> IndicatorTypeChanged;

  void Initialize(LocationCorrectorsOrchestratorWrapper& locationCorrectorsOrchestratorWrapper,
                  MeasurementSystem system,
                  const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController);
  void SetMeasurementSystem(MeasurementSystem system);
  void SetAccuracyBubblesVisible(bool state);
  void ChangeActiveBubble(GnssBubbles newActiveBubble);  // a warning while they are hidden
  void ChangeLocationDataSource() { _gnssBubbleStateController->ChangeLocationDataSource(); }
  GnssBubbles CurrentIndicatorType() const { return _currentIndicator; }
  bool IsEnabled() const { return _isEnabled; }

 private:
  std::array<Ref<AbstractAccuracyGnssIndicator>, 3> Bubbles() const;
  void ShowOnly(std::optional<GnssBubbles> bubble);

  const LogPtr _log;
  std::shared_ptr<GnssBubbleStateController> _gnssBubbleStateController;
  GnssBubbles _currentIndicator = GnssBubbles::Simple;
  bool _isEnabled = false;
};

// All three hang from the upper edge of the new rectangle, which its screen places.
GnssAccuracyBubblesController& AddAccuracyBubbles(SceneObject& parent);

}  // namespace plom
