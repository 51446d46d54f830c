// Lamps that light for a second whenever the scene has been aligned with the world.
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
  Ref<ImageGraphic> Indicator;

  // A lamp that is lit already neither stays longer nor changes its colour.
  void ActivationIndicator() override;
  void DisableIndicator();
  void OnDisabled() override;

 private:
  static Routine ResetIndicator(Ref<CorrectionIndicator> lamp);
  bool _isActive = false;
};

// What all screens listen to. The correctors outlive it; without any, its owner raises the events.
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
  Event<> OnCorrection;  // after each of them

 private:
  template <class... Arguments>
  void PassOn(Event<Arguments...>& from, const Event<Arguments...>& to);
  std::vector<Subscription> _subscriptions;
};

class CorrectionIndicatorsController : public Component {
 public:
  Colour GnssHeightIndicationColor{0.95f, 0.75f, 0.1f, 1};
  Colour ArHeightIndicationColor{0.2f, 0.6f, 1, 1};
  Ref<CorrectionIndicator> PositionIndicator, DirectionIndicator, HeightIndicator;

  void Initialize(LocationCorrectorsOrchestratorWrapper& corrections);

 private:
  void ShowHeight(Colour colour);
};

}  // namespace plom
