// Creates the objects of areas, and the marks on the ground for lines, pipes and areas.
#pragma once

#include "PlacemarkData.h"
#include "ProjectionRenderer.h"

namespace plom {

struct AreaBuilder {
  // Creates a polygon. Its alpha is 0.5 if objectType is Unknown, and at most 0.5 if the polygon is flat.
  static Ref<SceneObject> CreateArea(const std::string& areaName, const std::string& colorHex, ObjectType objectType,
                                     float extrusionHeight, std::vector<Vector3> vertices);
  // Creates the mark of a line on the ground. With a direction, the mark has arrows: along the vertices if direction is
  // true, against them if it is false. Sizes are in metres, and dashWidth is half the width of the mark.
  static Ref<SceneObject> CreateDashedProjection(std::vector<Vector3> vertices, const std::string& name,
                                                 const std::string& colorHex, std::optional<bool> direction,
                                                 float dashWidth = 0.025f, float dashLength = 0.5f);
};

}  // namespace plom
