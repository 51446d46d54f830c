#include "DirectionArrows.h"

#include "ClippableObject.h"
#include "MeshPart.h"
#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

constexpr const char* ARROWS = "Arrows";

// In the plane of x and y, its tip on +y, seen from -z as all flat pictures are.
const MeshData& Arrow() {
  constexpr float HALF_WIDTH = 0.1f, HALF_LENGTH = 0.12f, NOTCH = 0.06f;  // metres
  static const MeshData arrow = [] {
    MeshData data;
    data.Positions = {
        {0, HALF_LENGTH, 0}, {HALF_WIDTH, -HALF_LENGTH, 0}, {0, -NOTCH, 0}, {-HALF_WIDTH, -HALF_LENGTH, 0}};
    data.Uv0.assign(data.Positions.size(), Vector4(0));
    data.Indices() = {0, 1, 2, 0, 2, 3};
    data.RecalculateNormals();
    return data;
  }();
  return arrow;
}

}  // namespace

void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style,
                          const std::function<bool(const Vector3& place)>& isLeftOut) {
  std::vector<MeshPart> arrows;
  const auto add = [&](const Vector3& place, const Vector3& way) {
    if (isLeftOut && isLeftOut(place)) return;
    const Quaternion rotation = LookRotation(way) * FromEuler({90, 0, style.IsForward ? 0.0f : 180.0f});
    const Matrix4 stand = glm::translate(Matrix4(1), place) * glm::mat4_cast(rotation);
    arrows.emplace_back(Arrow(), glm::scale(stand, style.Scale));
  };

  float whole = 0;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) whole += glm::distance(line[i], line[i + 1]);
  const float dash = std::min(style.DashMetres, whole), repeat = 2 * style.DashMetres;
  const bool isShort = whole < stepMetres + dash / 2;
  float next = stepMetres + dash / 2;  // from the start of the present stretch
  if (isShort) next = repeat > 0 ? std::floor(whole / 2 / repeat) * repeat + dash / 2 : whole / 2;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float length = glm::distance(line[i], line[i + 1]);
    const Vector3 way = ProceduralMeshUtils::DirectionOf(line[i + 1] - line[i]);
    for (; next < length; next += isShort ? whole : stepMetres) add(line[i] + way * next, way);
    next -= length;
  }
  Ref<SceneObject> all = object.FindChild(ARROWS);
  if (arrows.empty()) return Destroy(all);
  const bool isNew = !all;
  if (isNew) all = SceneObject::Create(ARROWS, &object);
  auto& renderer = all->GetOrAdd<MeshRenderer>();
  renderer.SetSharedMesh(std::make_shared<Mesh>(MergeMeshes(arrows)));
  if (isNew || !style.IsOnMap) renderer.SetSharedMaterial(style.Look);  // on a map they have been given a clipped one
  if (isNew && style.IsOnMap) all->Add<ClippableObject>();
}

}  // namespace plom
