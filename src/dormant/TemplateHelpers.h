// Small components for the templates of scene objects.
#pragma once

#include "Component.h"

namespace plom {

// How far apart two objects are, measured every frame.
class DistanceMeasurer : public Component {
 public:
  Ref<SceneObject> From, To;
  float Distance = 0;  // metres

  void OnEveryFrame() override;
};

// Keeps an object's size while the object above it is stretched.
class FixedScale : public Component {
 public:
  enum class Axis { None = 0, X = 1, Y = 2, Z = 4 };

  float ExpectedScale = 1;
  Ref<SceneObject> ParentTransform;
  Axis FixedScaleForAxis = Axis::None;  // all three

  void OnEveryFrame() override;
};

}  // namespace plom
