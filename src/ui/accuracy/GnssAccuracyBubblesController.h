// The accuracy bubbles of one screen. Only one is visible; a tap on it shows the next one. AddAccuracyBubbles() builds
// them.
#pragma once

#include "AccuracyBubbles.h"
#include "CorrectionIndicators.h"

namespace plom {

enum class GnssBubbles { Simple, SimpleWithDeviceName, Detailed };
PLOM_DESCRIBE_ENUM(GnssBubbles, Simple, SimpleWithDeviceName, Detailed)

// The state that the accuracy bubbles of all screens share. The application has one instance.
class GnssBubbleStateController {
 public:
  // If gnssManager is null, the scene's IGnssManager is used.
  explicit GnssBubbleStateController(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                     IGnssManager* gnssManager = nullptr);

  Event<LocationProviderMode> OnLocationDataSourceChanged;
  LocationProviderMode LocationMode() const { return _locationDataSource; }
  void ChangeLocationDataSource();  // switches to the next LocationProviderMode
  const std::shared_ptr<const LocationDataProvider>& BubbleDataProvider() const { return _bubbleDataProvider; }

 private:
  const std::shared_ptr<const LocationDataProvider> _bubbleDataProvider;
  LocationProviderMode _locationDataSource = LocationProviderMode::Internal;
};

// Shows one of three bubbles at a time. All are hidden until SetAccuracyBubblesVisible(true) is called.
class GnssAccuracyBubblesController : public Component {
 public:
  GnssAccuracyBubblesController();
  static constexpr float MAX_BUBBLE_WIDTH = 186;  // canvas units; fits between the buttons on a narrow phone

  Ref<AbstractAccuracyGnssIndicator> SimpleBubble, ReducedDetailedBubble, ExpandedDetailedBubble;
  Event<GnssBubbles> IndicatorTypeChanged;

  void Initialize(LocationCorrectorsOrchestratorWrapper& locationCorrectorsOrchestratorWrapper,
                  MeasurementSystem system,
                  const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController);
  void SetMeasurementSystem(MeasurementSystem system);
  void SetAccuracyBubblesVisible(bool state);            // shows the simple bubble, or hides all bubbles
  void ChangeActiveBubble(GnssBubbles newActiveBubble);  // if all bubbles are hidden, only logs a warning
  void ChangeLocationDataSource() { _gnssBubbleStateController->ChangeLocationDataSource(); }
  GnssBubbles CurrentIndicatorType() const { return _currentIndicator; }
  bool IsEnabled() const { return _isEnabled; }

 private:
  std::array<Ref<AbstractAccuracyGnssIndicator>, 3> AllBubbles() const;
  void ShowOnlyBubble(std::optional<GnssBubbles> visibleBubble);

  const LogPtr _log;
  std::shared_ptr<GnssBubbleStateController> _gnssBubbleStateController;
  GnssBubbles _currentIndicator = GnssBubbles::Simple;
  bool _isEnabled = false;
};

// Adds a rectangle with the three bubbles at its upper edge. The caller sets the position of the rectangle.
GnssAccuracyBubblesController& AddAccuracyBubbles(SceneObject& parent);

}  // namespace plom
