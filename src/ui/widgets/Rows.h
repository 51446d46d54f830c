// Rows of menus and forms: a caption, and at the right what holds now. The whole row can be touched.
#pragma once

#include "OptionWithDialog.h"
#include "Screens.h"
#include "Swipes.h"

namespace plom {

// Shows a switch as its toggle stands.
class ToggleSwitcher : public Component {
 public:
  Ref<SceneObject> OnToggle, OffToggle;
  void SwitchToggle();
  void OnEveryFrame() override;

 private:
  std::optional<bool> _shown;
};

Toggle& AddToggleRow(SceneObject& list, std::string name, std::string caption);
// The choice stands below the caption; a tap opens the dialog.
OptionWithDialog& AddChoiceRow(SceneObject& list, std::string name, std::string caption,
                               DialogWindowController& dialog);
// Tells the chosen entry of a list: by a tick at its left, too, which can be seen in the sun. The text leaves TICK_ROOM
// for it at both sides.
inline constexpr float TICK_ROOM = 32;
void MarkAsChosen(SceneObject& row);
// Greys a row, or whatever else, and takes no taps for it.
void SetRowActive(SceneObject& row, bool isActive);

// The dialog of a screen's choice rows: hidden until one opens it; a tap beside it closes it.
DialogWindowController& AddChoiceDialog(SceneObject& screenRoot);

// As high as its content, but no higher than its parent has room for.
class ContentHeightFitter : public Component {
 public:
  Ref<RectTransform> Content;
  void OnEveryFrame() override;
  void OnEndOfFrame() override { OnEveryFrame(); }
};
// A card whose list scrolls once the screen is too low for it; returned is the list.
SceneObject& AddScrollingCard(SceneObject& screen, std::string name, Background background = Background::Sheet);

// On a scroll view whose screen avoids the soft keyboard: scrolls so far that the field being edited is in sight.
class FocusedFieldScroller : public Component {
 public:
  void OnEveryFrame() override;

 private:
  void MakeRoom(bool isTyping) const;
};

// A sheet that leaves the scene in sight: below it on an upright phone, beside it on a lying one. A tap on the scene
// asks to close it, and so does a flick down on its upper edge; a flick up takes the whole screen. One that needs less
// than there is stays as it is.
class SheetPanel : public Component {
 public:
  Event<> CloseRequested;
  float NeededHeight = 0;  // canvas units on an upright phone; 0 takes what there is
  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  float UprightHeight() const;  // a share of the screen
  void Flicked(SwipeDirection direction);
  bool _isWhole = false;
};
SheetPanel& AddSheetPanel(SceneObject& screenRoot, SceneObject& screen, std::string name, std::string title);

}  // namespace plom
