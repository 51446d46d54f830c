// Creates the objects of areas, and the marks on the ground for lines, pipes and areas.
#pragma once

#include "PlacemarkData.h"
#include "ProjectionRenderer.h"

namespace plom {

struct AreaBuilder {
  // Creates a polygon. If its type is unknown, it is half transparent. If it is flat, its alpha is at most 0.5.
  static Ref<SceneObject> CreateArea(const std::string& areaName, const std::string& colorHex, ObjectType objectType,
                                     float extrusion, std::vector<Vector3> vertices);
  // Creates the mark of a line on the ground. If a direction is given, the mark has arrows: along the vertices if it is
  // true, otherwise against them. Sizes are in metres, and dashWidth is half the width of the mark.
  static Ref<SceneObject> CreateDashedProjection(std::vector<Vector3> vertices, const std::string& name,
                                                 const std::string& color, std::optional<bool> direction,
                                                 float dashWidth = 0.025f, float dashLength = 0.5f);
};

}  // namespace plom
