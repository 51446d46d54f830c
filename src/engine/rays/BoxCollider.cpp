/*
 * Answers ray and overlap queries for a box collider. FindHit() works in local space, where the
 * box is aligned with the axes, and derives the normal from the hit point. Overlaps() works in
 * world space and compares the half edges of both boxes, so rotated and unevenly scaled boxes need
 * no special case.
 */
#include "BoxCollider.h"

#include <cstring>

#include "BoxTree.h"

namespace plom {
namespace {

// True if two boxes overlap (separating axis test). `a` and `b` are half edges, from the centre of each box outwards.
bool BoxesOverlap(const std::array<Vector3, 3>& a, const std::array<Vector3, 3>& b, const Vector3& centreOffset) {
  // The axis needs no normalisation, because its length scales both sides of the comparison.
  // Parallel edges give a zero axis, for which 0 > 0 is false, so it never separates the boxes.
  // Boxes that just touch count as overlapping.
  const auto isSeparatedBy = [&](const Vector3& first, const Vector3& second) {
    const Vector3 axis = glm::cross(first, second);
    float projectedExtent = 0;
    for (const auto& halfEdges : {a, b})
      for (const Vector3& halfEdge : halfEdges) projectedExtent += std::abs(glm::dot(halfEdge, axis));
    return std::abs(glm::dot(centreOffset, axis)) > projectedExtent;
  };
  // Tests 15 axes: three face normals of each box and nine cross products of their edges.
  for (int i = 0; i < 3; ++i) {
    if (isSeparatedBy(a[i], a[(i + 1) % 3]) || isSeparatedBy(b[i], b[(i + 1) % 3])) return false;
    for (int j = 0; j < 3; ++j)
      if (isSeparatedBy(a[i], b[j])) return false;
  }
  return true;
}

// The first three matrix columns are the box's local axes in the target frame, including scale.
// The translation is left out, because the caller passes the centre offset separately.
std::array<Vector3, 3> HalfEdges(const Matrix4& localToFrame, const Vector3& halfSize) {
  return {Vector3(localToFrame[0]) * halfSize.x, Vector3(localToFrame[1]) * halfSize.y,
          Vector3(localToFrame[2]) * halfSize.z};
}

}  // namespace

Bounds BoxCollider::TransformedBounds(const Matrix4& localToFrame) const {
  return LocalBounds().Transformed(localToFrame);
}

// Each call stores the current values, so a change is reported once. Comparing bytes keeps an
// unchanged NaN from counting as a new change each time.
bool BoxCollider::DetectShapeChange() const {
  const bool isShapeUnchanged = std::memcmp(&Centre, &_lastCheckedCentre, sizeof Centre) == 0 &&
                                std::memcmp(&Size, &_lastCheckedSize, sizeof Size) == 0;
  if (isShapeUnchanged) return false;
  _lastCheckedCentre = Centre;
  _lastCheckedSize = Size;
  return true;
}

std::optional<Collider::LocalHit> BoxCollider::FindHit(const Vector3& origin, const Vector3& direction,
                                                       float maximum) const {
  const Bounds box = LocalBounds();
  float entryDistance;
  if (box.Contains(origin) || !BoxRay(origin, direction).Hits(box, maximum, entryDistance)) return {};
  // The hit point, from -1 to 1 along each axis of the box.
  const Vector3 relativeHitPoint =
      (origin + direction * entryDistance - Centre) / glm::max(box.Size() / 2.0f, Vector3(1e-6f));
  const Vector3 distances = glm::abs(relativeHitPoint);
  // The hit face is on the axis with the largest relative coordinate. For a box of size 2 at the
  // origin, a ray from (0, 0.5, -5) along +z hits at (0, 0.5, -1), which gives axis 2 and the
  // normal (0, 0, -1).
  const int axis = distances.x >= distances.y && distances.x >= distances.z ? 0 : distances.y >= distances.z ? 1 : 2;
  Vector3 normal(0);
  normal[axis] = relativeHitPoint[axis] > 0 ? 1.0f : -1.0f;
  return LocalHit{entryDistance, normal};
}

bool BoxCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const Vector3 centreOffset = Object().ToWorld(Centre) - Vector3(boxToWorld[3]);
  return BoxesOverlap(HalfEdges(boxToWorld, halfSize), HalfEdges(Object().LocalToWorld(), Size / 2.0f), centreOffset);
}

void BoxCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<BoxCollider&>(copy).Centre = Centre;
  static_cast<BoxCollider&>(copy).Size = Size;
}

}  // namespace plom
