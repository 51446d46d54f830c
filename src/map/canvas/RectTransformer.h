// The map under the user's fingers: what lies under them stays there when they drag, turn and zoom it.
#pragma once

#include "MapTransformer.h"

namespace plom {

class RectTransformer : public MapTransformer {
 public:
  bool RotatesAboutCentre = false;  // where the middle is a place that the user has chosen: no pinch moves it

 protected:
  int ApplyGesture(const TransformGesture& gesture, Pose& target) const override;

 private:
  Vector3 OnMap(const Pose& pose, const Vector3& point) const;
};

// Keeps its object upright however the map is turned.
class RotationCare : public Component {
 public:
  void OnEveryFrame() override { Object().SetRotation({1, 0, 0, 0}); }
};

}  // namespace plom
