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

// The one object through which screens listen to the correctors.
class LocationCorrectorsOrchestratorWrapper {
 public:
  explicit LocationCorrectorsOrchestratorWrapper(
      std::shared_ptr<ILocationCorrectorsOrchestrator> locationCorrectorsOrchestrator);

  void OnPositionCorrected(std::function<void()> action);
  void OnDirectionCorrected(std::function<void(double azimuthDegrees, const GnssData& fix)> action);
  void OnArHeightCorrected(std::function<void(float userHeightMetres)> action);
  void OnGnssHeightCorrected(std::function<void()> action);
  void OnCorrection(std::function<void()> action);  // of any kind

 private:
  std::shared_ptr<ILocationCorrectorsOrchestrator> _orchestrator;
  std::shared_ptr<Event<>> _correctionEvent = std::make_shared<Event<>>();
  std::vector<Subscription> _subscriptions;
};

class CorrectionIndicatorsController : public Component {
 public:
  Colour GnssHeightIndicationColor{0.95f, 0.75f, 0.1f, 1};
  Colour ArHeightIndicationColor{0.2f, 0.6f, 1, 1};
  Ref<CorrectionIndicator> PositionIndicator, DirectionIndicator, HeightIndicator;

  void Initialize(const std::shared_ptr<LocationCorrectorsOrchestratorWrapper>& locationCorrectorsOrchestratorWrapper);

 private:
  void ShowHeight(Colour colour);
};

}  // namespace plom
