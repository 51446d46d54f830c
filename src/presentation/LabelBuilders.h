// Classes that create the labels of placemarks. A label consists of the title and the layer, a riser (a thin vertical
// line below them) and a marker at the foot of the riser.
#pragma once

#include "LabelControllers.h"
#include "PlacemarkData.h"

namespace plom {

// True if the record's label has text, a riser and a marker. Incomplete labels are not shown.
bool HasLabel(const PlacemarkBaseDataViewModel& placemark);

struct PointLabelBuilder {
  // Creates a label as a child of the container. x and z of the position are in the container's local space, y is in
  // metres above the surface of heightReference.
  static Ref<SceneObject> CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                      const Vector3& position, const HeightReference& heightReference,
                                      ISceneReferenceFrame& scene);
};

struct LineLabelBuilder {
  // Creates a label about every 10 m. A line shorter than 30 m has one, in its middle.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                           VertexRenderer& lineRenderer, float metresAboveLine, ISceneReferenceFrame& scene);
  // Returns the positions of the labels, none of which is at an end of the line. The spacing is in metres.
  static std::vector<RelativeToVerticesLabelDto> GetLineLabelsDto(const std::vector<Vector3>& vertices, float spacing);
};

struct AreaLabelBuilder {
  // Creates labels just inside the outline, about every 20 m, but at least two. y of the ring is in metres above the
  // surface of heightReference.
  static void CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                           const std::vector<Vector3>& ring, const HeightReference& heightReference,
                           ISceneReferenceFrame& scene);
  static std::vector<Vector3> GetLabelsPlace(std::vector<Vector3> ring);
};

}  // namespace plom
