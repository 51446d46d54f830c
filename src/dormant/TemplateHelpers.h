// Small components for templates of scene objects.
#pragma once

#include "Component.h"

namespace plom {

// Measures the distance between two objects in every frame. The distance stays the same if one of them is destroyed.
class DistanceMeasurer : public Component {
 public:
  Ref<SceneObject> From, To;
  float Distance = 0;  // metres

  void OnEveryFrame() override;
};

// Keeps the size of an object when its parent is scaled.
class FixedScale : public Component {
 public:
  enum class Axis { None = 0, X = 1, Y = 2, Z = 4 };

  float ExpectedScale = 1;
  Ref<SceneObject> ParentTransform;
  Axis FixedScaleForAxis = Axis::None;  // keeps the size only along this axis; None: along all axes

  void OnEveryFrame() override;
};

}  // namespace plom
