// Moves, rotates and zooms the map so that the touched points stay under the user's fingers.
#pragma once

#include "MapTransformer.h"

namespace plom {

class RectTransformer : public MapTransformer {
 public:
  // For maps on which the user chooses the place at the centre: a pinch then rotates and zooms about the centre, and
  // does not move the map.
  bool RotatesAboutCentre = false;

 protected:
  int ApplyGesture(const TransformGesture& gesture, Pose& target) const override;

 private:
  Vector3 ViewToMap(const Pose& pose, const Vector3& point) const;
};

// Keeps its object upright when the map is rotated.
class RotationCare : public Component {
 public:
  void OnEveryFrame() override { Object().SetRotation({1, 0, 0, 0}); }
};

}  // namespace plom
