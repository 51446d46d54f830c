// A panel that the user hides with a downward flick or a button.
#pragma once

#include <functional>

#include "RectTransform.h"
#include "Swipes.h"

namespace plom {

class Button;

class SwipeablePanel : public Component {
 public:
  static constexpr int SHOW_BUTTON_HEIGHT = 16;  // canvas units
  static constexpr int HIDE_BUTTON_HEIGHT = 28;  // canvas units
  using ButtonTemplate = std::function<Button&(SceneObject& parent)>;

  Event<> PanelHidden;
  ButtonTemplate ShowButtonTemplate, HideButtonTemplate;  // optional
  Ref<SceneObject> Content;
  bool IsShown = true;
  bool ActivateSwipes = true;  // if false, a flick does not hide the panel
  FlickGesture::Direction SwipeDirection = FlickGesture::Direction::Vertical;
  Ref<Button> CloseButton;                   // optional
  std::optional<int> ContentHeightInPixels;  // canvas units, without the show button

  void SwitchState(bool show);  // shows or hides the panel
  Routine SetContentHeightInPixels(int height);
  void ShowButtonClicked() { SwitchState(true); }
  void HideButtonClicked() { SwitchState(false); }

  void OnFirstFrame() override;

 private:
  Ref<Button> AddPanelButton(const ButtonTemplate& createButton, const char* name, const Vector2& size,
                             void (SwipeablePanel::*onClicked)());

  Ref<Button> _showButton;
};

}  // namespace plom
