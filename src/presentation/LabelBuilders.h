// Create the labels of placemarks. A label consists of the title and the layer, a riser (a thin vertical line below
// them) and a marker at the foot of the riser.
#pragma once

#include "LabelControllers.h"
#include "PlacemarkData.h"

namespace plom {

// True if the record's configuration has text, riser and marker.
bool HasLabel(const PlacemarkBaseDataViewModel& placemark);

struct PointLabelBuilder {
  // Creates the label as a child of the container, in whose local space the position is. Only the position's y is
  // different: it is in metres above the surface from which the frame measures heights.
  static Ref<SceneObject> CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                      const Vector3& position, const HeightReference& frame,
                                      ISceneReferenceFrame& scene);
};

struct LineLabelBuilder {
  // Creates a label about every 10 m. A line shorter than 30 m has one, in its middle.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container, VertexRenderer& line,
                           float metresAboveLine, ISceneReferenceFrame& scene);
  // Returns the positions of the labels. There is none at the ends of the line. The spacing is in metres.
  static std::vector<RelativeToVerticesLabelDto> GetLineLabelsDto(const std::vector<Vector3>& vertices, float spacing);
};

struct AreaLabelBuilder {
  // Creates labels just inside the outline, about every 20 m, but at least two. The ring's y is in metres above the
  // surface from which the frame measures heights.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                           const std::vector<Vector3>& ring, const HeightReference& frame, ISceneReferenceFrame& scene);
  static std::vector<Vector3> GetLabelsPlace(std::vector<Vector3> ring);
};

}  // namespace plom
