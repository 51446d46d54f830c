// Indicators that light up for a second when the scene's position, direction or height has been corrected.
#pragma once

#include <memory>

#include "Graphics2d.h"
#include "ILocationCorrectorsOrchestrator.h"

namespace plom {

class IAccuracyIndicatorController {
 public:
  virtual ~IAccuracyIndicatorController() = default;
  virtual void ActivationIndicator() = 0;
};

class CorrectionIndicator : public Component, public IAccuracyIndicatorController {
 public:
  static constexpr double DISABLE_INDICATOR_TIME = 1.0;  // seconds
  Colour HighlightedColor{0.2f, 0.9f, 0.4f, 1};
  Colour DefaultColor{1, 1, 1, 0.25f};
  Ref<ImageGraphic> LampImage;

  // Lights up for a second. Does nothing if the indicator is already lit, or hidden.
  void ActivationIndicator() override;
  void DisableIndicator();  // switches the light off
  void OnDisabled() override;

 private:
  static Routine ResetIndicator(Ref<CorrectionIndicator> indicator);  // switches the light off after a second
  bool _isActive = false;
};

// Passes the events of the scene's correctors on to screens, so that screens need no pointer to the correctors. Without
// correctors, the owner of this object raises the events.
class LocationCorrectorsOrchestratorWrapper {
 public:
  LocationCorrectorsOrchestratorWrapper() = default;
  explicit LocationCorrectorsOrchestratorWrapper(
      const std::shared_ptr<ILocationCorrectorsOrchestrator>& locationCorrectorsOrchestrator);
  LocationCorrectorsOrchestratorWrapper(const LocationCorrectorsOrchestratorWrapper&) = delete;

  Event<> OnPositionCorrected;
  Event<double /*azimuthDegrees*/, const GnssData& /*fix*/> OnDirectionCorrected;
  Event<float /*userHeightMetres*/> OnArHeightCorrected;
  Event<> OnGnssHeightCorrected;
  Event<> OnCorrection;  // raised after each event of the correctors

 private:
  template <class... Arguments>
  void Forward(Event<Arguments...>& source, const Event<Arguments...>& target);
  std::vector<Subscription> _correctorSubscriptions;
};

class CorrectionIndicatorsController : public Component {
 public:
  Colour GnssHeightIndicationColor{0.95f, 0.75f, 0.1f, 1};
  Colour ArHeightIndicationColor{0.2f, 0.6f, 1, 1};
  Ref<CorrectionIndicator> PositionIndicator, DirectionIndicator, HeightIndicator;

  void Initialize(LocationCorrectorsOrchestratorWrapper& correctionEvents);

 private:
  void ActivateHeightIndicator(Colour colour);
};

}  // namespace plom
