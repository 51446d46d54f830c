// Creates the parts of point objects and manholes from their data. Sizes are in metres, and are multiplied by the scale
// factor.
#pragma once

#include "Material.h"
#include "PointsConfig.h"

namespace plom {

struct PointParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> LowerPart;  // null if there is none
};

struct PointBuilder {
  static constexpr float BELOW_GROUND_CYLINDER_DIAMETER = 0.035f;

  // Adds the parts of a point to the container: a body and, if the data contains them, a symbol inside the body and a
  // thin connector down into the ground.
  static PointParts CreatePoint(const ObjectPointDataViewModel& pointData, SceneObject& container,
                                const MaterialPtr& material, float scaleFactor);
  // Adds the parts of a manhole to the container. The manhole extends down if its height is negative, otherwise up.
  static PointParts CreateManhole(const ObjectPointDataViewModel& manholeData, SceneObject& container,
                                  const MaterialPtr& material, float scaleFactor);

 private:
  static Ref<SceneObject> CreateUndergroundConnection(SceneObject& container, double depth, const MaterialPtr& material,
                                                      float scaleFactor);
  static void CreateEnclosedShape(const std::string& name, SceneObject& body, SceneObject& container,
                                  const MaterialPtr& material);
};

}  // namespace plom
