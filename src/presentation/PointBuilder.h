// Makes the bodies of point objects and manholes from their data. Sizes in metres, times the scale factor.
#pragma once

#include "Material.h"
#include "PointsConfig.h"

namespace plom {

struct PointParts {
  Ref<SceneObject> Body;
  Ref<SceneObject> LowerPart;  // or none
};

struct PointBuilder {
  static constexpr float BELOW_GROUND_CYLINDER_DIAMETER = 0.035f;

  // Below the container, with a symbol inside and a connector down into the ground when the data asks for them.
  static PointParts CreatePoint(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                const MaterialPtr& material, float scaleFactor);
  // A negative height reaches down from the container, a positive one up.
  static PointParts CreateManhole(const ObjectPointDataViewModel& configuration, SceneObject& container,
                                  const MaterialPtr& material, float scaleFactor);

 private:
  static Ref<SceneObject> CreateUndergroundConnection(SceneObject& container, double depth, const MaterialPtr& material,
                                                      float scaleFactor);
  static void CreateEnclosedShape(const std::string& name, SceneObject& body, SceneObject& container,
                                  const MaterialPtr& material);
};

}  // namespace plom
