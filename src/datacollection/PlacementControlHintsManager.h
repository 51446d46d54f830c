// Tells how the pointer is moved, each thing once in a placement: until the next touch.
#pragma once

#include <set>

#include "Graphics2d.h"
#include "PlacementControls.h"

namespace plom {

class PlacementControlHintsManager : public Component {
 public:
  Ref<TextGraphic> Text;

  void Reset(bool isExistingObject);  // for another thing: a new one, or one that is moved
  void ShowHint(PlacementControlType control, PlacementType placementType);
  void Dismiss();  // what is shown
  // In place of any hint, however often the screen was touched; empty: nothing.
  void ShowPlaceText(std::string place);

 private:
  void Show();
  std::set<const char*> _dismissed;
  const char* _current = nullptr;
  std::string _place;
  bool _isExistingObject = false;
};

}  // namespace plom
