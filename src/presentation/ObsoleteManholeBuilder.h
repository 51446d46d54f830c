// Manholes that are described by their own kind of data: body, cover and, below or above half a metre, a lower part.
#pragma once

#include "Material.h"
#include "PointsConfig.h"

namespace plom {

struct ManholeParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> Cover;
  Ref<SceneObject> LowerPart;        // or none
  Vector3 LowerPartToBodyOffset{0};  // the lower part is not placed yet
};

struct ObsoleteManholeBuilder {
  static constexpr double DEFAULT_DIAMETER = 0.6;
  static constexpr float MANHOLE_BODY_HEIGHT = 0.5f;

  // std::out_of_range for other shapes than Cylinder, Rectangle, ManholeSymmetric and ManholeAsymmetric.
  static ManholeParts Build(const ManholePointDataViewModel& data, const MaterialPtr& placemarkMaterial, float altitude,
                            float scaleFactor);
};

}  // namespace plom
