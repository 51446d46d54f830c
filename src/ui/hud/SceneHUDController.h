// Widgets that are always over the scene: the accuracy, and buttons for the main menu and the map.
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
  // Hide() only disables the canvas, so the accuracy is still updated.
  void Show() const { Show(true); }
  void ShowMenuButton() const { Show(false); }  // hides only the map button: there is no map before the sign-in
  void Hide() const;
  void MainMenuButtonClicked() { OnMainMenuRequested.Invoke(); }
  void MapButtonClicked() { OnMapRequested.Invoke(); }

 private:
  void Show(bool hasMap) const;
};

void BuildSceneHUD(SceneObject& root);

}  // namespace plom
