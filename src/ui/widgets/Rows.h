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
  void SwitchToggle();
  void OnEveryFrame() override;

 private:
  std::optional<bool> _shownToggleState;
};

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption);
// Adds a row that shows the current choice below the caption. A tap on the row opens the dialog with all choices.
OptionWithDialog& AddChoiceRow(SceneObject& list, std::string name, std::string caption,
                               DialogWindowController& dialog);
// Marks a row as the current choice of a list: by colour, and by a check mark at the left, which is visible in bright
// sun. The row's text must leave CHECKMARK_SPACE free on both sides.
inline constexpr float CHECKMARK_SPACE = 32;
void MarkAsSelected(SceneObject& row);
// Enables or disables a row or another object. While disabled, it is faded and ignores taps.
void SetRowActive(SceneObject& row, bool isActive);

// Adds the dialog for the choice rows of a screen. A row opens it, and a tap outside closes it.
DialogWindowController& AddChoiceDialog(SceneObject& screenRoot);

// Makes its object as high as the content needs, but not higher than the parent. Longer content must scroll.
class ContentHeightFitter : public Component {
 public:
  Ref<RectTransform> Content;
  void OnEveryFrame() override;
  void OnEndOfFrame() override { OnEveryFrame(); }
};
// Adds a card with a list that can scroll if the screen is too low. Returns the object that contains the rows.
SceneObject& AddScrollingCard(SceneObject& screen, std::string name, Background background = Background::Sheet);

// Keeps the edited field visible: scrolls the list above the soft keyboard. Add it to the object of a scroll view.
class FocusedFieldScroller : public Component {
 public:
  void OnEveryFrame() override;

 private:
  void ShowFooterIfItFits(bool isTyping) const;
};

// A sheet that leaves a part of the scene visible: above the sheet in portrait, beside it in landscape. A tap on the
// scene or a flick down on the sheet's upper edge raises CloseRequested. After a flick up, the sheet is as high as the
// screen. Sheets with a small NeededHeight ignore flicks.
class SheetPanel : public Component {
 public:
  Event<> CloseRequested;
  // The height that the content needs in portrait, in canvas units, or 0 for the sheet's maximum height.
  float NeededHeight = 0;
  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  float PortraitHeightRatio() const;  // sheet height divided by screen height
  void HandleFlick(SwipeDirection direction);
  bool _isFullHeight = false;
};
SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title);

}  // namespace plom
