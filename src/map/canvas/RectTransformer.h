// Moves, rotates and zooms the map so that the touched points stay under the user's fingers.
#pragma once

#include "MapTransformer.h"

namespace plom {

class RectTransformer : public MapTransformer {
 public:
  // If true, a pinch rotates and zooms the map about the centre of the view, and does not move it. For maps on which
  // the user selects the place at the centre.
  bool RotatesAboutCentre = false;

 protected:
  int ApplyGesture(const TransformGesture& gesture, Pose& target) const override;

 private:
  Vector3 ViewPointToMap(const Pose& pose, const Vector3& point) const;
};

// Keeps its object upright when the map is rotated.
class RotationCare : public Component {
 public:
  void OnEveryFrame() override { Object().SetRotation({1, 0, 0, 0}); }
};

}  // namespace plom
