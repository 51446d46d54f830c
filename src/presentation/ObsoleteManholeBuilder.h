// Creates manholes from the older kind of record, ManholePointDataViewModel. They have a body and a cover. If a manhole
// with a neck is longer than 0.5 m, it also has a lower part.
#pragma once

#include "Material.h"
#include "PointsConfig.h"

namespace plom {

struct ManholeParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> Cover;
  Ref<SceneObject> LowerPart;        // null if there is none
  Vector3 LowerPartToBodyOffset{0};  // from Body to LowerPart; the caller must move LowerPart there
};

struct ObsoleteManholeBuilder {
  static constexpr double DEFAULT_DIAMETER = 0.6;
  static constexpr float MANHOLE_BODY_HEIGHT = 0.5f;

  // altitude is the height of the manhole's end above the ground in metres. It is negative if the manhole extends down.
  // Manholes with a neck are at least 0.5 m long. Throws std::out_of_range for shapes other than Cylinder, Rectangle,
  // ManholeSymmetric and ManholeAsymmetric.
  static ManholeParts Build(const ManholePointDataViewModel& data, const MaterialPtr& placemarkMaterial, float altitude,
                            float scaleFactor);
};

}  // namespace plom
