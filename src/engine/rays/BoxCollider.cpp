#include "BoxCollider.h"

#include <cstring>

#include "BoxTree.h"

namespace plom {
namespace {

// True if two boxes overlap (separating axis test). `a` and `b` are half edges, from the centre of each box outwards.
bool BoxesOverlap(const std::array<Vector3, 3>& a, const std::array<Vector3, 3>& b, const Vector3& centreOffset) {
  const auto isSeparatedBy = [&](const Vector3& first, const Vector3& second) {
    const Vector3 axis = glm::cross(first, second);
    float extent = 0;
    for (const auto& edges : {a, b})
      for (const Vector3& edge : edges) extent += std::abs(glm::dot(edge, axis));
    return std::abs(glm::dot(centreOffset, axis)) > extent;
  };
  for (int i = 0; i < 3; ++i) {
    if (isSeparatedBy(a[i], a[(i + 1) % 3]) || isSeparatedBy(b[i], b[(i + 1) % 3])) return false;
    for (int j = 0; j < 3; ++j)
      if (isSeparatedBy(a[i], b[j])) return false;
  }
  return true;
}

std::array<Vector3, 3> HalfEdges(const Matrix4& localToFrame, const Vector3& half) {
  return {Vector3(localToFrame[0]) * half.x, Vector3(localToFrame[1]) * half.y, Vector3(localToFrame[2]) * half.z};
}

}  // namespace

Bounds BoxCollider::BoundsAt(const Matrix4& localToFrame) const { return LocalBounds().Transformed(localToFrame); }

bool BoxCollider::HasNewShape() const {
  const bool isUnchanged =
      std::memcmp(&Centre, &_lastCentre, sizeof Centre) == 0 && std::memcmp(&Size, &_lastSize, sizeof Size) == 0;
  if (isUnchanged) return false;
  _lastCentre = Centre;
  _lastSize = Size;
  return true;
}

std::optional<Collider::LocalHit> BoxCollider::Hit(const Vector3& origin, const Vector3& direction,
                                                   float maximum) const {
  const Bounds box = LocalBounds();
  float entry;
  if (box.Contains(origin) || !BoxRay(origin, direction).Hits(box, maximum, entry)) return {};
  const Vector3 point = (origin + direction * entry - Centre) / glm::max(box.Size() / 2.0f, Vector3(1e-6f));
  const Vector3 absolute = glm::abs(point);
  const int axis = absolute.x >= absolute.y && absolute.x >= absolute.z ? 0 : absolute.y >= absolute.z ? 1 : 2;
  Vector3 normal(0);
  normal[axis] = point[axis] > 0 ? 1.0f : -1.0f;
  return LocalHit{entry, normal};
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
