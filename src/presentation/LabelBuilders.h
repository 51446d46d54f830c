// The labels of placemarks: title and layer on a riser, with a marker at its foot.
#pragma once

#include "LabelControllers.h"
#include "PlacemarkData.h"

namespace plom {

// Only records that ask for text, riser and marker have any.
bool HasLabel(const PlacemarkBaseDataViewModel& placemark);

struct PointLabelBuilder {
  // Below the container; the place is local, its height metres above the frame's surface.
  static Ref<SceneObject> CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                      const Vector3& place, const HeightReference& frame, ISceneReferenceFrame& scene);
};

struct LineLabelBuilder {
  // About every ten metres, a short line has one in its middle.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container, VertexRenderer& line,
                           float metresAboveLine, ISceneReferenceFrame& scene);
  // Never at the line's ends. The spacing is in metres.
  static std::vector<RelativeToVerticesLabelDto> GetLineLabelsDto(const std::vector<Vector3>& vertices, float spacing);
};

struct AreaLabelBuilder {
  // Just inside of the outline, about every 20 metres, at least two. Heights are metres above the frame's surface.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                           const std::vector<Vector3>& ring, const HeightReference& frame, ISceneReferenceFrame& scene);
  static std::vector<Vector3> GetLabelsPlace(std::vector<Vector3> ring);
};

}  // namespace plom
