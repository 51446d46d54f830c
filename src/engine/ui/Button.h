// A widget that the user taps.
#pragma once

#include "Selectable.h"

namespace plom {

class Button : public Selectable {
 public:
  Event<> Clicked;
  void Click() { Clicked.Invoke(); }

 protected:
  void OnClicked() override { Click(); }
};

}  // namespace plom
