/*
 * Creates text labels with a riser and a marker for points, lines and areas. All three builders
 * use the free function CreateLabel() for the visible parts and then add a controller, which
 * receives these parts as the label's first child. Lines and areas first spread label positions
 * evenly with FindLabelPositions(); areas do this on a copy of their ring that is moved inwards,
 * and then treat each position as a point. HasLabel() tells whether a placemark has the
 * configuration that CreateLabel() reads.
 */
#include "LabelBuilders.h"

#include <numbers>

#include "BillboardText.h"
#include "PlacemarkColours.h"
#include "ProceduralMeshUtils.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

using ProceduralMeshUtils::DirectionOf;

// Sizes of a label's parts in metres.
constexpr float RISER_HEIGHT = 0.5f, RISER_WIDTH = 0.012f;
constexpr float MARKER_SIZE = 0.12f;
constexpr float TITLE_TEXT_SIZE = 0.13f, LAYER_TEXT_SIZE = 0.085f;

// Joins the vertices as a fan round the first one, so each outline must be convex or at least
// fully visible from its first vertex. The vertices run clockwise, seen from -z, which makes that
// side the visible one.
MeshPtr FlatMesh(const std::vector<Vector2>& vertices) {
  MeshData mesh;
  for (const Vector2& vertex : vertices) mesh.Positions.emplace_back(vertex, 0);
  mesh.Uv0.assign(vertices.size(), Vector4(0));
  for (std::uint32_t i = 2; i < vertices.size(); ++i) mesh.Indices().insert(mesh.Indices().end(), {0, i - 1, i});
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// Returns the mesh of a drop. Its tip is at the origin and points down. tipLength is the distance from the tip up to
// the drop's circle.
MeshPtr DropMesh(float tipLength) {
  constexpr int ARC_SEGMENTS = 24;
  constexpr float RADIUS = MARKER_SIZE * 0.4f;
  std::vector<Vector2> vertices{{0, 0}};
  for (int i = 0; i <= ARC_SEGMENTS; ++i) {
    // The angle is 0 at the top of the circle and runs from -117 to 117 degrees; the fan closes
    // the gap below with two straight sides to the tip. For the pin, with its centre 0.108 m above
    // the tip, these sides are almost tangents of the circle. With a tipLength of 0 the tip lies
    // on the circle, and the shape is nearly round.
    const float angle = std::lerp(-0.65f, 0.65f, static_cast<float>(i) / ARC_SEGMENTS) * std::numbers::pi_v<float>;
    vertices.emplace_back(std::sin(angle) * RADIUS, tipLength + RADIUS + std::cos(angle) * RADIUS);
  }
  return FlatMesh(vertices);
}

// The meshes are created on the first call and shared by all labels, so they must not be changed
// for a single one.
MeshPtr MarkerMesh(LabelMarkerViewModel marker) {
  static const MeshPtr triangle = FlatMesh({{0, 0}, {-MARKER_SIZE / 2, MARKER_SIZE}, {MARKER_SIZE / 2, MARKER_SIZE}}),
                       pin = DropMesh(MARKER_SIZE / 2), point = DropMesh(0);
  switch (marker) {
    case LabelMarkerViewModel::Triangle: return triangle;
    case LabelMarkerViewModel::Pin: return pin;
    case LabelMarkerViewModel::Point: return point;
    default: return nullptr;  // also for markers that this version does not know
  }
}

MeshPtr RiserMesh() {
  constexpr float HALF_WIDTH = RISER_WIDTH / 2;
  static const MeshPtr mesh =
      FlatMesh({{-HALF_WIDTH, 0}, {-HALF_WIDTH, RISER_HEIGHT}, {HALF_WIDTH, RISER_HEIGHT}, {HALF_WIDTH, 0}});
  return mesh;
}

// Both heights go to BillboardText as well as into the position, so they have to be changed
// together.
void AddText(SceneObject& parent, const char* name, const std::string& text, float size, float metresAboveRiser) {
  const auto textObject = SceneObject::Create(name, &parent);
  textObject->SetLocalPosition(UP * (RISER_HEIGHT + metresAboveRiser));
  auto& renderer = textObject->Add<BillboardText>(RISER_HEIGHT, metresAboveRiser);
  renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Bottom, .Wrap = false});
  renderer.SetText(text);
}

// Creates a label with its texts, riser and marker. These visible parts have a common parent, the label's only child.
Ref<SceneObject> CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container) {
  const auto label = SceneObject::Create("Label", &container);
  const auto visibleParts = SceneObject::Create("Look", &*label);
  // Every label has its own material because the colour depends on the placemark. Riser and marker
  // share it.
  const auto material = std::make_shared<Material>("Label");
  material->SetMainColour(HexToColor(ColourOrFallback(placemark, placemark.MainColor)));
  const auto layoutGroup = SceneObject::Create("LayoutGroup", &*visibleParts);
  // The title stands 1.2 times the size of the layer text above the riser, 0.102 m, which leaves
  // room for the layer text below it. Seen from the label's origin, the texts start at 0.602 and
  // 0.5 m.
  AddText(*layoutGroup, "Id", placemark.ValidateHeaderText(), TITLE_TEXT_SIZE, LAYER_TEXT_SIZE * 1.2f);
  AddText(*layoutGroup, "Layer", placemark.ValidateLayerHeaderText(), LAYER_TEXT_SIZE, 0);
  // Requires a LabelConfiguration, as the pointer is not tested here. The marker belongs to the
  // visible parts directly and not to the layout group, unlike the riser and the texts.
  for (const auto& [name, parent, mesh] :
       {std::tuple{"Riser", &*layoutGroup, RiserMesh()},
        std::tuple{"Marker", &*visibleParts, MarkerMesh(placemark.LabelConfiguration->LabelMarker)}}) {
    auto& renderer = SceneObject::Create(name, parent)->Add<MeshRenderer>();
    renderer.SetSharedMesh(mesh);
    renderer.SetSharedMaterial(material);
  }
  return label;
}

float PolylineLength(const std::vector<Vector3>& line) {
  float length = 0;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) length += glm::distance(line[i], line[i + 1]);
  return length;
}

// Returns up to maxCount positions along the line, at this spacing from the start of the line and from each other.
std::vector<RelativeToVerticesLabelDto> FindLabelPositions(const std::vector<Vector3>& line, float spacing,
                                                           int maxCount) {
  std::vector<RelativeToVerticesLabelDto> positions;
  float nextLabelDistance = spacing;  // distance from the start of the current segment
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float segmentLength = glm::distance(line[i], line[i + 1]);
    // A position exactly on a vertex belongs to the segment that ends there. If all vertices
    // coincide, the spacing is 0 and only maxCount ends this loop.
    for (; nextLabelDistance <= segmentLength && static_cast<int>(positions.size()) < maxCount;
         nextLabelDistance += spacing) {
      // Avoids a division by zero on segments without length.
      const float ratioAlongSegment = segmentLength > 0 ? nextLabelDistance / segmentLength : 0;
      positions.push_back({i, ratioAlongSegment, glm::mix(line[i], line[i + 1], ratioAlongSegment)});
    }
    // The rest carries over: with a spacing of 10 m and a first segment of 4 m, the label is 6 m
    // into the next one.
    nextLabelDistance -= segmentLength;
  }
  return positions;
}

// Moves each vertex 1 m into the area, so that the labels are not on its edge.
std::vector<Vector3> MoveVerticesInwards(const std::vector<Vector3>& ring) {
  constexpr float MOVE_DISTANCE = 1;
  float twiceSignedArea = 0;  // positive if the ring runs clockwise, seen from above
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector3 &a = ring[i], &b = ring[(i + 1) % ring.size()];
    // Same sum as in a polygon's area formula, with z as the second coordinate; only its sign is
    // used.
    twiceSignedArea += (b.x - a.x) * (a.z + b.z);
  }
  std::vector<Vector3> movedRing;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector3 toNext = DirectionOf(ring[(i + 1) % ring.size()] - ring[i]);
    const Vector3 toPrevious = DirectionOf(ring[(i + ring.size() - 1) % ring.size()] - ring[i]);
    // The sum of the two directions points into the area at a convex corner, but out of it at a
    // reflex one, where the move is reversed. The y of the cross product tells them apart, once it
    // is corrected for the ring's direction.
    const bool isCornerConvex = glm::cross(toNext, toPrevious).y * (twiceSignedArea > 0 ? 1.0f : -1.0f) > 0;
    // The metre is measured along the bisector. The corner (0, 10) of a square with sides of 10 m
    // moves to about (0.71, 9.29), so it is 0.71 m from both sides.
    movedRing.push_back(ring[i] + DirectionOf(toNext + toPrevious) * (isCornerConvex ? MOVE_DISTANCE : -MOVE_DISTANCE));
  }
  return movedRing;
}

}  // namespace

// A label needs text, riser and marker together; if one is switched off, or there is no
// configuration, there is no label at all.
bool HasLabel(const PlacemarkBaseDataViewModel& placemark) {
  const auto& label = placemark.LabelConfiguration;
  return label && label->ShowText && label->ShowRiser && label->LabelMarker != LabelMarkerViewModel::None;
}

Ref<SceneObject> PointLabelBuilder::CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                                const Vector3& position, const HeightReference& heightReference,
                                                ISceneReferenceFrame& scene) {
  // The namespace is needed, as the method's own name hides the free function.
  const auto label = plom::CreateLabel(placemark, container);
  label->SetLocalPosition(position);
  label->Add<RelativeToSurfaceLabelController>().Init(scene, *label->Child(0), heightReference, position.y);
  return label;
}

std::vector<RelativeToVerticesLabelDto> LineLabelBuilder::GetLineLabelsDto(const std::vector<Vector3>& vertices,
                                                                           float spacing) {
  const float lineLength = PolylineLength(vertices);
  // The spacing is stretched so that the parts are equal, and the end of the line stays free. A
  // line of 35 m with a spacing of 10 m has 3 parts and labels at about 11.7 and 23.3 m. The
  // minimum of 2 parts gives a shorter line one label in its middle.
  const int partCount = std::max(static_cast<int>(lineLength / spacing), 2);
  return FindLabelPositions(vertices, lineLength / static_cast<float>(partCount), partCount - 1);
}

void LineLabelBuilder::CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                    VertexRenderer& lineRenderer, float metresAboveLine, ISceneReferenceFrame& scene) {
  constexpr float LABEL_SPACING = 10;
  for (const RelativeToVerticesLabelDto& positionOnLine : GetLineLabelsDto(lineRenderer.Vertices(), LABEL_SPACING)) {
    const auto label = plom::CreateLabel(placemark, container);
    label->SetLocalPosition(positionOnLine.LabelPosition);
    // The controller receives the renderer and the segment with the ratio along it, not just a
    // fixed position as for points.
    label->Add<RelativeToVerticesLabelController>().Init(scene, *label->Child(0), lineRenderer, positionOnLine,
                                                         metresAboveLine);
  }
}

// The ring may be open or closed but must not be empty. It is taken by value because repeated end
// vertices are removed: they would form sides without length, which have no direction to move a
// corner by.
std::vector<Vector3> AreaLabelBuilder::GetLabelsPlace(std::vector<Vector3> ring) {
  constexpr float LABEL_SPACING = 20;
  while (ring.size() > 1 && NearlyEqual(ring.front(), ring.back())) ring.pop_back();
  std::vector<Vector3> labelPath = MoveVerticesInwards(ring);
  // Closes the path again, so that the side from the last vertex to the first gets labels too.
  labelPath.push_back(labelPath.front());
  const float pathLength = PolylineLength(labelPath);
  // Unlike on a line, the end of the path is also its start, so it can carry a label and the count
  // is not reduced by one. A path of 90 m is meant for 4 labels, 22.5 m apart.
  const int labelCount = std::max(static_cast<int>(pathLength / LABEL_SPACING), 2);
  std::vector<Vector3> positions;
  for (const auto& positionOnPath :
       FindLabelPositions(labelPath, pathLength / static_cast<float>(labelCount), labelCount))
    positions.push_back(positionOnPath.LabelPosition);
  return positions;
}

void AreaLabelBuilder::CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                    const std::vector<Vector3>& ring, const HeightReference& heightReference,
                                    ISceneReferenceFrame& scene) {
  // Each position becomes an independent point label with its own controller, so the labels of one
  // area do not depend on each other.
  for (const Vector3& position : GetLabelsPlace(ring))
    PointLabelBuilder::CreateLabel(placemark, container, position, heightReference, scene);
}

}  // namespace plom
