// Shows hints about how to move the pointer. After a touch, the same hint is not shown again in this placement.
#pragma once

#include <set>

#include "Graphics2d.h"
#include "PlacementControls.h"

namespace plom {

class PlacementControlHintsManager : public Component {
 public:
  Ref<TextGraphic> Text;

  void Reset(bool isExistingObject);  // call it when a placement starts
  void ShowHint(PlacementControlType control, PlacementType placementType);
  void DismissHint();  // hides the current hint until the next Reset()
  // Shows this text instead of the other hints. Touches do not hide the text. An empty text shows the other hints
  // again.
  void ShowDistanceHint(std::string text);

 private:
  void UpdateHint();
  std::set<const char*> _dismissedHintKeys;
  const char* _currentHintKey = nullptr;
  std::string _distanceHint;
  bool _isExistingObject = false;
};

}  // namespace plom
