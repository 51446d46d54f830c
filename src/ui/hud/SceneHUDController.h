// Widgets over the scene: the accuracy, and buttons for the main menu and the map.
#pragma once

#include "GnssAccuracyBubblesController.h"

namespace plom {

class SceneHUDController : public Component {
 public:
  Ref<GnssAccuracyBubblesController> AccuracyIndicator;
  Ref<Button> MapButton;
  Event<> OnMainMenuRequested, OnMapRequested;

  void Initialize(LocationCorrectorsOrchestratorWrapper& correctionEvents, MeasurementSystem system,
                  const std::shared_ptr<GnssBubbleStateController>& gnssBubbleStateController);
  void SetAccuracyVisible(bool state) { AccuracyIndicator->SetAccuracyBubblesVisible(state); }
  // Changes the units in which the accuracy is shown.
  void SetMeasurementAccuracyBubble(MeasurementSystem system) { AccuracyIndicator->SetMeasurementSystem(system); }
  void Show() const { Show(true); }
  void ShowMenuButton() const { Show(false); }  // Show() without the map button: there is no map before the sign-in
  void Hide() const;                            // only disables the canvas, so the accuracy is still updated
  void MainMenuButtonClicked() { OnMainMenuRequested.Invoke(); }
  void MapButtonClicked() { OnMapRequested.Invoke(); }

 private:
  void Show(bool hasMapButton) const;
};

void BuildSceneHUD(SceneObject& root);

}  // namespace plom
