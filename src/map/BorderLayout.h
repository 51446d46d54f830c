// Colours a framed widget: its own image is the frame, its child "Border" what the frame encloses.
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
