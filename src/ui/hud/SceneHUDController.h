// What always lies over the scene: how exactly it stands, the way to the main menu, and to the map.
#pragma once

#include "GnssAccuracyBubblesController.h"

namespace plom {

class SceneHUDController : public Component {
 public:
  Ref<GnssAccuracyBubblesController> AccuracyIndicator;
  Ref<Button> MapButton;
  Event<> OnMainMenuRequested, OnMapRequested;

  void Initialize(LocationCorrectorsOrchestratorWrapper& corrections, MeasurementSystem system,
                  const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController);
  void SetAccuracyVisible(bool state) { AccuracyIndicator->SetAccuracyBubblesVisible(state); }
  void SetMeasurementAccuracyBubble(MeasurementSystem system) { AccuracyIndicator->SetMeasurementSystem(system); }
  // Only its canvas: the accuracy goes on being watched.
  void Show() const { Show(true); }
  void ShowMenuButton() const { Show(false); }  // alone: at the sign-in screen there is no map to go to
  void Hide() const;
  void MainMenuButtonClicked() { OnMainMenuRequested.Invoke(); }
  void MapButtonClicked() { OnMapRequested.Invoke(); }

 private:
  void Show(bool hasMap) const;
};

void BuildSceneHUD(SceneObject& root);

}  // namespace plom
