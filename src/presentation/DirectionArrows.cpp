/*
 * Places flat arrows along a polyline and merges them into one mesh on a child object. The line is
 * walked segment by segment, with the distance to the next arrow carried over from one segment to
 * the next. The child is found by its name, so a later call reuses it, or destroys it if no arrow
 * is left.
 */
#include "DirectionArrows.h"

#include "ClippableObject.h"
#include "MeshPart.h"
#include "ProceduralMeshUtils.h"

namespace plom {
namespace {

constexpr const char* ARROWS_NAME = "Arrows";

// An arrow in the xy plane, with its tip towards +y. It is visible from -z, like all flat meshes.
const MeshData& ArrowMesh() {
  constexpr float HALF_WIDTH = 0.1f, HALF_LENGTH = 0.12f, NOTCH = 0.06f;  // metres
  static const MeshData arrow = [] {
    MeshData mesh;
    mesh.Positions = {
        {0, HALF_LENGTH, 0}, {HALF_WIDTH, -HALF_LENGTH, 0}, {0, -NOTCH, 0}, {-HALF_WIDTH, -HALF_LENGTH, 0}};
    mesh.Uv0.assign(mesh.Positions.size(), Vector4(0));
    mesh.Indices() = {0, 1, 2, 0, 2, 3};
    mesh.RecalculateNormals();
    return mesh;
  }();
  return arrow;
}

}  // namespace

void PlaceDirectionArrows(SceneObject& object, const std::vector<Vector3>& line, float stepMetres,
                          const DirectionArrowStyle& style,
                          const std::function<bool(const Vector3& position)>& isLeftOut) {
  std::vector<MeshPart> arrows;
  const auto addArrow = [&](const Vector3& position, const Vector3& direction) {
    if (isLeftOut && isLeftOut(position)) return;
    // From right to left: the arrow is turned round if it points against the line, tilted by 90
    // degrees so that its tip points forward instead of up, and then aligned with the segment.
    const Quaternion rotation = LookRotation(direction) * FromEuler({90, 0, style.ArrowsPointForward ? 0.0f : 180.0f});
    const Matrix4 pose = glm::translate(Matrix4(1), position) * glm::mat4_cast(rotation);
    // The scale applies to the mesh before the pose, so it changes the arrow's size but not its
    // position.
    arrows.emplace_back(ArrowMesh(), glm::scale(pose, style.Scale));
  };

  float lineLength = 0;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) lineLength += glm::distance(line[i], line[i + 1]);
  const float dashLength = std::min(style.DashLength, lineLength), dashAndGap = 2 * style.DashLength;
  const bool isLineShort = lineLength < stepMetres + dashLength / 2;
  // The first arrow is half a dash beyond the step. With dashes of 1 m and a step of 10 m it is at
  // 10.5 m, the middle of the dash from 10 to 11 m. This works for steps that are a multiple of
  // dash plus gap.
  float nextArrowDistance = stepMetres + dashLength / 2;  // distance from the start of the current segment
  // Finds the dash near the middle. For a line of 7 m with dashes of 1 m, floor(3.5 / 2) * 2 + 0.5
  // gives 2.5 m, the middle of the dash from 2 to 3 m. A solid line gets its arrow exactly
  // halfway.
  if (isLineShort)
    nextArrowDistance =
        dashAndGap > 0 ? std::floor(lineLength / 2 / dashAndGap) * dashAndGap + dashLength / 2 : lineLength / 2;
  for (std::size_t i = 0; i + 1 < line.size(); ++i) {
    const float segmentLength = glm::distance(line[i], line[i + 1]);
    const Vector3 direction = ProceduralMeshUtils::DirectionOf(line[i + 1] - line[i]);
    // On a short line the increment is the whole length, which rules out a second arrow. On other
    // lines stepMetres must be positive, or the loop does not advance.
    for (; nextArrowDistance < segmentLength; nextArrowDistance += isLineShort ? lineLength : stepMetres)
      addArrow(line[i] + direction * nextArrowDistance, direction);
    // With a step of 10 m and a first segment of 4 m, the arrow is due 6 m into the next one.
    nextArrowDistance -= segmentLength;
  }
  Ref<SceneObject> arrowsObject = object.FindChild(ARROWS_NAME);
  if (arrows.empty()) return Destroy(arrowsObject);
  const bool isArrowsObjectNew = !arrowsObject;
  if (isArrowsObjectNew) arrowsObject = SceneObject::Create(ARROWS_NAME, &object);
  auto& renderer = arrowsObject->GetOrAdd<MeshRenderer>();
  renderer.SetSharedMesh(std::make_shared<Mesh>(MergeMeshes(arrows)));
  // On a map, existing arrows keep the material that ClippableObject has created for them.
  if (isArrowsObjectNew || !style.IsOnMap) renderer.SetSharedMaterial(style.ArrowMaterial);
  if (isArrowsObjectNew && style.IsOnMap) arrowsObject->Add<ClippableObject>();
}

}  // namespace plom
