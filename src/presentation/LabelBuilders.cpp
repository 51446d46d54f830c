#include "LabelBuilders.h"

#include <numbers>

#include "BillboardText.h"
#include "PlacemarkColours.h"
#include "ProceduralMeshUtils.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

using ProceduralMeshUtils::DirectionOf;

constexpr float RISER_HEIGHT = 0.5f, RISER_WIDTH = 0.012f;  // metres, as the next
constexpr float MARKER = 0.12f;
constexpr float TITLE_SIZE = 0.13f, LAYER_SIZE = 0.085f;

MeshPtr FlatMesh(const std::vector<Vector2>& corners) {
  MeshData mesh;
  for (const Vector2& corner : corners) mesh.Positions.emplace_back(corner, 0);
  mesh.Uv0.assign(corners.size(), Vector4(0));
  for (std::uint32_t i = 2; i < corners.size(); ++i) mesh.Indices().insert(mesh.Indices().end(), {0, i - 1, i});
  mesh.RecalculateNormals();
  return std::make_shared<Mesh>(std::move(mesh));
}

// Its lower end at the origin.
MeshPtr DropMesh(float tip) {
  constexpr int CORNERS = 24;
  constexpr float RADIUS = MARKER * 0.4f;
  std::vector<Vector2> corners{{0, 0}};
  for (int i = 0; i <= CORNERS; ++i) {
    const float turn = std::lerp(-0.65f, 0.65f, static_cast<float>(i) / CORNERS) * std::numbers::pi_v<float>;
    corners.emplace_back(std::sin(turn) * RADIUS, tip + RADIUS + std::cos(turn) * RADIUS);
  }
  return FlatMesh(corners);
}

MeshPtr MarkerMesh(LabelMarkerViewModel marker) {
  static const MeshPtr triangle = FlatMesh({{0, 0}, {-MARKER / 2, MARKER}, {MARKER / 2, MARKER}}),
                       pin = DropMesh(MARKER / 2), point = DropMesh(0);
  switch (marker) {
    case LabelMarkerViewModel::Triangle: return triangle;
    case LabelMarkerViewModel::Pin: return pin;
    case LabelMarkerViewModel::Point: return point;
    default: return nullptr;  // also for one that is newer than this phone
  }
}

MeshPtr RiserMesh() {
  constexpr float HALF = RISER_WIDTH / 2;
  static const MeshPtr mesh = FlatMesh({{-HALF, 0}, {-HALF, RISER_HEIGHT}, {HALF, RISER_HEIGHT}, {HALF, 0}});
  return mesh;
}

void AddText(SceneObject& parent, const char* name, const std::string& text, float size, float metresAboveRiser) {
  const auto line = SceneObject::Create(name, &parent);
  line->SetLocalPosition(UP * (RISER_HEIGHT + metresAboveRiser));
  auto& renderer = line->Add<BillboardText>(RISER_HEIGHT, metresAboveRiser);
  renderer.SetFormat({.Size = size, .Alignment = TextAlignment::Bottom, .Wrap = false});
  renderer.SetText(text);
}

// An empty object with what is seen of the label below it.
Ref<SceneObject> CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container) {
  const auto label = SceneObject::Create("Label", &container);
  const auto look = SceneObject::Create("Look", &*label);
  const auto material = std::make_shared<Material>("Label");
  material->SetMainColour(HexToColor(VisibleColour(placemark, placemark.MainColor)));
  const auto group = SceneObject::Create("LayoutGroup", &*look);
  AddText(*group, "Id", placemark.ValidateHeaderText(), TITLE_SIZE, LAYER_SIZE * 1.2f);
  AddText(*group, "Layer", placemark.ValidateLayerHeaderText(), LAYER_SIZE, 0);
  for (const auto& [name, parent, mesh] :
       {std::tuple{"Riser", &*group, RiserMesh()},
        std::tuple{"Marker", &*look, MarkerMesh(placemark.LabelConfiguration->LabelMarker)}}) {
    auto& renderer = SceneObject::Create(name, parent)->Add<MeshRenderer>();
    renderer.SetSharedMesh(mesh);
    renderer.SetSharedMaterial(material);
  }
  return label;
}

float LengthOf(const std::vector<Vector3>& line) {
  float length = 0;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) length += glm::distance(line[i], line[i + 1]);
  return length;
}

// Places one step apart along the line, the first one step from its start.
std::vector<RelativeToVerticesLabelDto> PlacesAlong(const std::vector<Vector3>& line, float step, int most) {
  std::vector<RelativeToVerticesLabelDto> places;
  float next = step;  // from the start of the present stretch
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float length = glm::distance(line[i], line[i + 1]);
    for (; next <= length && static_cast<int>(places.size()) < most; next += step) {
      const float share = length > 0 ? next / length : 0;
      places.push_back({i, share, glm::mix(line[i], line[i + 1], share)});
    }
    next -= length;
  }
  return places;
}

// Each corner a metre into the area, so that its labels do not stand on its edge.
std::vector<Vector3> MovedInwards(const std::vector<Vector3>& ring) {
  constexpr float OFFSET = 1;
  float area = 0;  // positive when it runs clockwise, seen from above
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector3 &a = ring[i], &b = ring[(i + 1) % ring.size()];
    area += (b.x - a.x) * (a.z + b.z);
  }
  std::vector<Vector3> moved;
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Vector3 toNext = DirectionOf(ring[(i + 1) % ring.size()] - ring[i]);
    const Vector3 toLast = DirectionOf(ring[(i + ring.size() - 1) % ring.size()] - ring[i]);
    const bool isConvex = glm::cross(toNext, toLast).y * (area > 0 ? 1.0f : -1.0f) > 0;
    moved.push_back(ring[i] + DirectionOf(toNext + toLast) * (isConvex ? OFFSET : -OFFSET));
  }
  return moved;
}

}  // namespace

bool HasLabel(const PlacemarkBaseDataViewModel& placemark) {
  const auto& label = placemark.LabelConfiguration;
  return label && label->ShowText && label->ShowRiser && label->LabelMarker != LabelMarkerViewModel::None;
}

Ref<SceneObject> PointLabelBuilder::CreateLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                                const Vector3& place, const HeightReference& frame,
                                                ISceneReferenceFrame& scene) {
  const auto label = plom::CreateLabel(placemark, container);
  label->SetLocalPosition(place);
  label->Add<RelativeToSurfaceLabelController>().Init(scene, *label->Child(0), frame, place.y);
  return label;
}

std::vector<RelativeToVerticesLabelDto> LineLabelBuilder::GetLineLabelsDto(const std::vector<Vector3>& vertices,
                                                                           float spacing) {
  const float length = LengthOf(vertices);
  const int stretches = std::max(static_cast<int>(length / spacing), 2);
  return PlacesAlong(vertices, length / static_cast<float>(stretches), stretches - 1);
}

void LineLabelBuilder::CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                    VertexRenderer& line, float metresAboveLine, ISceneReferenceFrame& scene) {
  constexpr float SPACING = 10;
  for (const RelativeToVerticesLabelDto& place : GetLineLabelsDto(line.Vertices(), SPACING)) {
    const auto label = plom::CreateLabel(placemark, container);
    label->SetLocalPosition(place.LabelPosition);
    label->Add<RelativeToVerticesLabelController>().Init(scene, *label->Child(0), line, place, metresAboveLine);
  }
}

std::vector<Vector3> AreaLabelBuilder::GetLabelsPlace(std::vector<Vector3> ring) {
  constexpr float SPACING = 20;
  while (ring.size() > 1 && NearlyEqual(ring.front(), ring.back())) ring.pop_back();
  std::vector<Vector3> path = MovedInwards(ring);
  path.push_back(path.front());
  const float length = LengthOf(path);
  const int count = std::max(static_cast<int>(length / SPACING), 2);
  std::vector<Vector3> places;
  for (const auto& place : PlacesAlong(path, length / static_cast<float>(count), count))
    places.push_back(place.LabelPosition);
  return places;
}

void AreaLabelBuilder::CreateLabels(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                    const std::vector<Vector3>& ring, const HeightReference& frame,
                                    ISceneReferenceFrame& scene) {
  for (const Vector3& place : GetLabelsPlace(ring))
    PointLabelBuilder::CreateLabel(placemark, container, place, frame, scene);
}

}  // namespace plom
