// Makes the bodies of areas, and the bands on the ground that mark lines, pipes and areas.
#pragma once

#include "PlacemarkData.h"
#include "ProjectionRenderer.h"

namespace plom {

struct AreaBuilder {
  // Drawn half transparent when nobody has said what it is, and at most so when it lies flat on the ground.
  static Ref<SceneObject> CreateArea(const std::string& areaName, const std::string& colorHex, ObjectType objectType,
                                     float extrusion, std::vector<Vector3> vertices);
  // With arrows when a direction is known: true runs along the vertices. Width and length in metres.
  static Ref<SceneObject> CreateDashedProjection(std::vector<Vector3> vertices, const std::string& name,
                                                 const std::string& color, std::optional<bool> direction,
                                                 float dashWidth = 0.025f, float dashLength = 0.5f);
};

}  // namespace plom
