// What always lies over the scene: how exactly it stands, the way to the main menu, and to the map.
#pragma once

#include "GnssAccuracyBubblesController.h"

namespace plom {

class SceneHUDController : public Component {
 public:
  Ref<GnssAccuracyBubblesController> AccuracyIndicator;
  Event<> OnMainMenuRequested, OnMapRequested;

  void Initialize(LocationCorrectorsOrchestratorWrapper& corrections, MeasurementSystem system,
                  const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController);
  void SetAccuracyVisible(bool state) { AccuracyIndicator->SetAccuracyBubblesVisible(state); }
  void SetMeasurementAccuracyBubble(MeasurementSystem system) { AccuracyIndicator->SetMeasurementSystem(system); }
  // Only its canvas: the accuracy goes on being watched.
  void Show() const;
  void Hide() const;
  void MainMenuButtonClicked() { OnMainMenuRequested.Invoke(); }
  void MapButtonClicked() { OnMapRequested.Invoke(); }
};

void BuildSceneHUD(SceneObject& root);

}  // namespace plom
