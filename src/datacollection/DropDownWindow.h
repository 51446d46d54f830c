// A window with a list of values, from which the user chooses one. A tap outside closes it without a change.
#pragma once

#include "Button.h"
#include "Json.h"
#include "ScrollView.h"
#include "TypedEvents.h"

namespace plom {

class DropDownWindow : public Component {
 public:
  StringEvent OnValueChanged;  // the key of the chosen value
  Event<> OnCloseRequested;    // raised when the window has closed, also after a choice
  Ref<ScrollView> List;

  void OpenDropDown(const JsonMap<std::string>& variants, const std::string& selectedItemKey);
  void CloseDialog();
  void OnCreated() override;

 private:
  void FitWindowToScreen();
  Ref<SceneObject> _selectedRow;  // null if no value is selected
};

// Adds a hidden window. When open, it covers the screen's canvas.
DropDownWindow& AddDropDownWindow(SceneObject& screenRoot);

// Adds a hidden shade that covers the canvas, and an object "Card" in its centre. A tap outside the card clicks the
// returned button.
Button& AddShadedCard(SceneObject& screenRoot, std::string name, const Vector2& cardSize);

}  // namespace plom
