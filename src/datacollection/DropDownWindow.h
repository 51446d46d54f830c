// A window over the screen with a list to choose from. A tap beside it closes it.
#pragma once

#include "Button.h"
#include "Json.h"
#include "ScrollView.h"
#include "TypedEvents.h"

namespace plom {

class DropDownWindow : public Component {
 public:
  StringEvent OnValueChanged;  // the key
  Event<> OnCloseRequested;    // after a choice, too
  Ref<ScrollView> List;

  void OpenDropDown(const JsonMap<std::string>& variants, const std::string& selectedItemKey);
  void CloseDialog();
  void OnCreated() override;

 private:
  void FitScreen();
  Ref<SceneObject> _selected;  // or none
};

// Over everything on that screen's canvas; hidden until it is opened.
DropDownWindow& AddDropDownWindow(SceneObject& screenRoot);

// A shade over the whole canvas, hidden, with a card "Card" in its middle. Taps beside the card click the shade.
Button& AddShadedCard(SceneObject& screenRoot, std::string name, const Vector2& cardSize);

}  // namespace plom
