/*
 * Creates the map's small graphics from discs and stroked lines. The lines of an icon become bands
 * in one mesh, and arcs are approximated by short straight pieces whose points can be used as a
 * stroke. None of the graphics made here is hittable.
 */
#include "MapMarkers.h"

#include "LineBuildUtils.h"
#include "ToastLayout.h"
#include "WidgetTemplates.h"

namespace plom {

SceneObject& AddUserDot(SceneObject& parent, std::string name) {
  constexpr float DIAMETER = 28, BORDER_WIDTH = 3;
  const auto addDisc = [](SceneObject& discParent, std::string discName, Colour colour) -> SceneObject& {
    auto& disc = AddImage(discParent, std::move(discName), colour);
    disc.SetSprite(DiscSprite());
    disc.IsHittable = false;
    return disc.Object();
  };
  SceneObject& userDot = addDisc(parent, std::move(name), WHITE);
  RectOf(userDot).SetSizeDelta(Vector2(DIAMETER));
  userDot.Add<AvoidedByToasts>();
  // Margins of 3 on each side leave an inner disc of 28 - 2 * 3 = 22, so the white disc behind it
  // shows as a ring.
  RectOf(addDisc(userDot, "Inside", USER_MARKER_COLOUR))
      .FillParent(BORDER_WIDTH, BORDER_WIDTH, BORDER_WIDTH, BORDER_WIDTH);
  return userDot;
}

MeshGraphic& AddStrokes(SceneObject& parent, std::string name, const std::vector<MapLine>& strokes, float width,
                        Colour colour) {
  auto& strokesGraphic = AddRectangle(parent, std::move(name)).Add<MeshGraphic>();
  strokesGraphic.IsHittable = false;
  strokesGraphic.SetTint(colour);
  std::vector<CanvasVertex> vertices;
  std::vector<std::uint32_t> indices;
  for (const MapLine& stroke : strokes) {
    LineBuildUtils::Points points;
    for (const Vector2& point : stroke) points.emplace_back(point, 0);
    const auto triangles =
        LineBuildUtils::CreateLineTriangles(points.size(), static_cast<std::uint32_t>(indices.size()));
    for (const Vector3& corner : LineBuildUtils::CreateLineVertices(points, FORWARD, width / 2))
      vertices.push_back({corner, {}, WHITE});
    indices.insert(indices.end(), triangles.begin(), triangles.end());
  }
  strokesGraphic.SetTriangles(std::move(vertices), std::move(indices));
  return strokesGraphic;
}

MapLine PointsOnArc(const Vector2& centre, float radius, float fromDegrees, float toDegrees) {
  constexpr float DEGREES_PER_STEP = 7.5f;
  // Rounding up keeps a step at 7.5 degrees or less: a full circle has 48 steps, and 10 degrees
  // have 2 steps of 5. The minimum of 1 avoids a division by zero when both angles are equal.
  const int stepCount = std::max(1, static_cast<int>(std::ceil(std::abs(toDegrees - fromDegrees) / DEGREES_PER_STEP)));
  MapLine arc;
  // Both ends are included, so a full circle has 49 points and ends where it began, which closes
  // it when it is drawn as a stroke.
  for (int i = 0; i <= stepCount; ++i) {
    const float angle =
        glm::radians(glm::mix(fromDegrees, toDegrees, static_cast<float>(i) / static_cast<float>(stepCount)));
    arc.push_back(centre + radius * Vector2(std::cos(angle), std::sin(angle)));
  }
  return arc;
}

}  // namespace plom
