// Sets the colours of a widget with a frame: its own image is the frame, and its child "Border" is the area inside.
#pragma once

#include "Graphics2d.h"

namespace plom {

class BorderLayout : public Component {
 public:
  Colour InitColor{0.5f, 0.5f, 0.5f, 1}, InitBorderColor = WHITE;

  void SetNewColor(Colour colour) const { Object().Get<ImageGraphic>()->SetTint(colour); }
  void SetNewBorderColor(Colour colour) const { Object().FindChild("Border")->Get<ImageGraphic>()->SetTint(colour); }

  void OnCreated() override {
    SetNewColor(InitColor);
    SetNewBorderColor(InitBorderColor);
  }
};

}  // namespace plom
