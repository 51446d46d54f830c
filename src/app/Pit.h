// Shows a virtual pit in the street, in which the user can see the pipes.
#pragma once

#include "ISceneDisplay.h"
#include "MainScenePart.h"

namespace plom {

class Pit : public MainScenePart {
 public:
  void OnFirstFrame() override;

  void CreatePitView();
  void DestroyPitView();
  void SetCorrectSceneModeForPitView();  // selects SceneMode::SmartProjections
  void ReturnSceneModeToConfigured();    // restores _sceneModeBeforePit
  void CreatePitViewConfigurationMenu();
  void DestroyPitViewConfigurationMenu();
  void CreatePitViewMovementScreen();
  void DestroyPitViewMovementScreen();
  void StartPitHeightCorrection();
  void StopPitHeightCorrection();
  void ShowPitBubble();

 private:
  void SetPitViewType(PitViewType pitViewType);
  void CorrectPitViewHeightByVDrift();  // moves the pit to the height of the ground
  class InfoBubbleController& InfoBubble() const;

  Ref<class PitViewTypeConfigurator> _pitViewTypeConfigurator;
  Ref<class PitViewConfigurationMenuDispatcher> _pitViewConfigurationMenuDispatcher;
  Ref<class PitViewMovementScreen> _pitViewMovementScreen;
  std::shared_ptr<void> _reliefVisibilityToken;  // keeps the relief visible while there is a pit
  std::optional<SceneMode> _sceneModeBeforePit;  // restored when the pit view closes; empty if it was not changed
};

}  // namespace plom
