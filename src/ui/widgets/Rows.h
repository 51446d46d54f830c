// Rows for menus and forms, with a caption and the current value. The user can tap anywhere on a row.
#pragma once

#include "OptionWithDialog.h"
#include "Screens.h"
#include "Swipes.h"

namespace plom {

// Shows the state of a toggle as a switch.
class ToggleSwitcher : public Component {
 public:
  Ref<SceneObject> SwitchedOnImage, SwitchedOffImage;
  void SwitchToggle();  // shows the current state of the toggle
  void OnEveryFrame() override;

 private:
  std::optional<bool> _shownToggleState;
};

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption);
// Adds a row that shows the current choice below the caption. A tap on the row opens the dialog with all choices.
OptionWithDialog& AddChoiceRow(SceneObject& list, std::string name, std::string caption,
                               DialogWindowController& dialog);
// Marks a row as the current choice of a list, with a colour and with a check mark at the left. The row's text must
// leave CHECKMARK_SPACE free on both sides.
inline constexpr float CHECKMARK_SPACE = 32;
void MarkAsSelected(SceneObject& row);
// Enables or disables a row or another object. A disabled object is faded, and ignores taps.
void SetRowActive(SceneObject& row, bool isActive);

// Adds a hidden dialog, which all choice rows of a screen can share. A tap outside the dialog closes the dialog.
DialogWindowController& AddChoiceDialog(SceneObject& screenRoot);

// Makes its object as high as the content needs, but not higher than the parent. Higher content must be able to scroll.
class ContentHeightFitter : public Component {
 public:
  Ref<RectTransform> Content;
  void OnEveryFrame() override;
  void OnEndOfFrame() override { OnEveryFrame(); }
};
// Adds a card with a list that can scroll if the screen is too low. Returns the object that contains the rows.
SceneObject& AddScrollingCard(SceneObject& screen, std::string name, Background background = Background::Sheet);

// Scrolls a list so that the soft keyboard does not cover the edited field. Add this component to a scroll view.
class FocusedFieldScroller : public Component {
 public:
  void OnEveryFrame() override;

 private:
  void ShowFooterIfItFits(bool isTyping) const;
};

// A sheet that leaves a part of the scene visible: above the sheet in portrait, beside the sheet in landscape. The
// close button, a tap on the scene, and a flick down on the sheet's upper edge raise CloseRequested. After a flick up,
// the sheet is as high as the screen. Sheets that are lower than the maximum height ignore flicks.
class SheetPanel : public Component {
 public:
  Event<> CloseRequested;
  // The height that the content needs in portrait, in canvas units. 0 gives the sheet its maximum height.
  float NeededHeight = 0;
  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  float PortraitHeightRatio() const;  // the sheet's height in portrait, divided by the screen's height
  void HandleFlick(SwipeDirection direction);
  bool _isFullHeight = false;
};
SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title);

}  // namespace plom
