#include "DirectionArrows.h"

#include "ClippableObject.h"
#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

// In the plane of x and y, its tip on +y, seen from -z as all flat pictures are.
MeshPtr ArrowMesh() {
  constexpr float HALF_WIDTH = 0.1f, HALF_LENGTH = 0.12f, NOTCH = 0.06f;  // metres
  static const MeshPtr mesh = [] {
    MeshData data;
    data.Positions = {
        {0, HALF_LENGTH, 0}, {HALF_WIDTH, -HALF_LENGTH, 0}, {0, -NOTCH, 0}, {-HALF_WIDTH, -HALF_LENGTH, 0}};
    data.Uv0.assign(data.Positions.size(), Vector4(0));
    data.Indices() = {0, 1, 2, 0, 2, 3};
    data.RecalculateNormals();
    return std::make_shared<Mesh>(std::move(data));
  }();
  return mesh;
}

void AddArrow(SceneObject& object, const Vector3& place, const Vector3& way, const DirectionArrowStyle& style) {
  const auto arrow = SceneObject::Create(DIRECTION_ARROW, &object);
  arrow->SetLocalPosition(place);
  arrow->SetLocalRotation(LookRotation(way) * FromEuler({90, 0, style.IsForward ? 0.0f : 180.0f}));
  arrow->SetLocalScale(style.Scale);
  auto& renderer = arrow->Add<MeshRenderer>();
  renderer.SetSharedMesh(ArrowMesh());
  renderer.SetSharedMaterial(style.Look);
  if (style.IsOnMap) arrow->Add<ClippableObject>();
}

}  // namespace

void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style) {
  for (SceneObject* child : std::vector<SceneObject*>(object.Children()))
    if (child->Name() == DIRECTION_ARROW) Destroy(Ref<SceneObject>(child));

  float whole = 0;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) whole += glm::distance(line[i], line[i + 1]);
  const bool isShort = whole < stepMetres;
  float next = isShort ? whole / 2 : stepMetres;  // from the start of the present stretch
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float length = glm::distance(line[i], line[i + 1]);
    const Vector3 way = ProceduralMeshUtils::DirectionOf(line[i + 1] - line[i]);
    for (; next < length; next += stepMetres) {
      AddArrow(object, line[i] + way * next, way, style);
      if (isShort) return;
    }
    next -= length;
  }
}

}  // namespace plom
