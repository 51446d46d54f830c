// The bar over the scene, with buttons for layers, adjustment and tools.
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

  // Shows on the button for tools how many recordings are not uploaded yet. Call this only once.
  void Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory);
  void Show(const ICursorState&) override { Visible(true); }
  void Hide() override { Visible(false); }
  void Visible(bool state) override { Object().SetActive(state); }

  void SceneLayersButtonClick() { OnSceneLayersMenuRequested.Invoke(); }
  void ToolsButtonClick();  // requests the tools, and disables the button until SwitchToolsButtonState(true)
  void OnPlacemarkSelectedButtonClick() { PlacemarkSelectionEvent.Invoke(); }
  void SwitchToolsButtonState(bool isActive) { ToolsButton->SetActive(isActive); }
};

SceneToolsBubble& AddSceneToolsBubble(SceneObject& parent);

}  // namespace plom
