// The bar over the scene: its layers, its adjustment, and the tools.
#pragma once

#include "AdjustCalibrationControlController.h"
#include "ButtonStates.h"
#include "IInfoBubble.h"
#include "RealityCapturesUploadHistory.h"

namespace plom {

class SceneToolsBubble : public Component, public IInfoBubble {
 public:
  Ref<ButtonActivitySwitcher> ToolsButton;
  Ref<AdjustCalibrationControlController> AdjustCalibration;
  Event<> OnSceneLayersMenuRequested, OnToolsRequested;
  Event<> PlacemarkSelectionEvent;

  // Once; the tools' button tells how many recordings wait.
  void Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory);
  void Show(const ICursorState&) override { Visible(true); }
  void Hide() override { Visible(false); }
  void Visible(bool state) override { Object().SetActive(state); }

  void SceneLayersButtonClick() { OnSceneLayersMenuRequested.Invoke(); }
  void ToolsButtonClick();  // once, until the button is switched on again
  void OnPlacemarkSelectedButtonClick() { PlacemarkSelectionEvent.Invoke(); }
  void SwitchToolsButtonState(bool isActive) { ToolsButton->SetActive(isActive); }
};

SceneToolsBubble& AddSceneToolsBubble(SceneObject& parent);

}  // namespace plom
