// The map under the user's fingers: a drag moves it, two fingers turn and zoom it about the middle of the view.
#pragma once

#include "MapTransformer.h"

namespace plom {

class RectTransformer : public MapTransformer {
 protected:
  int Follow(const TransformGesture& gesture, Pose& target) const override;
};

// Keeps its object upright however the map is turned.
class RotationCare : public Component {
 public:
  void OnEveryFrame() override { Object().SetRotation({1, 0, 0, 0}); }
};

}  // namespace plom
