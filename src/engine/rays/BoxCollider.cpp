#include "BoxCollider.h"

#include <cstring>

#include "BoxTree.h"

namespace plom {
namespace {

// By the axes that could separate them. The edges are half ones, from the centre outwards.
bool BoxesOverlap(const std::array<Vector3, 3>& a, const std::array<Vector3, 3>& b, const Vector3& between) {
  const auto isApart = [&](const Vector3& first, const Vector3& second) {
    const Vector3 axis = glm::cross(first, second);
    float reach = 0;
    for (const auto& edges : {a, b})
      for (const Vector3& edge : edges) reach += std::abs(glm::dot(edge, axis));
    return std::abs(glm::dot(between, axis)) > reach;
  };
  for (int i = 0; i < 3; ++i) {
    if (isApart(a[i], a[(i + 1) % 3]) || isApart(b[i], b[(i + 1) % 3])) return false;
    for (int j = 0; j < 3; ++j)
      if (isApart(a[i], b[j])) return false;
  }
  return true;
}

std::array<Vector3, 3> HalfEdges(const Matrix4& place, const Vector3& half) {
  return {Vector3(place[0]) * half.x, Vector3(place[1]) * half.y, Vector3(place[2]) * half.z};
}

}  // namespace

Bounds BoxCollider::BoundsAt(const Matrix4& place) const { return LocalBounds().Transformed(place); }

bool BoxCollider::HasNewShape() const {
  const bool isKnown =
      std::memcmp(&Centre, &_knownCentre, sizeof Centre) == 0 && std::memcmp(&Size, &_knownSize, sizeof Size) == 0;
  if (isKnown) return false;
  _knownCentre = Centre;
  _knownSize = Size;
  return true;
}

std::optional<Collider::LocalHit> BoxCollider::Hit(const Vector3& origin, const Vector3& direction,
                                                   float maximum) const {
  const Bounds box = LocalBounds();
  float entry;
  if (box.Contains(origin) || !BoxRay(origin, direction).Meets(box, maximum, entry)) return {};
  const Vector3 point = (origin + direction * entry - Centre) / glm::max(box.Size() / 2.0f, Vector3(1e-6f));
  const Vector3 reach = glm::abs(point);
  const int axis = reach.x >= reach.y && reach.x >= reach.z ? 0 : reach.y >= reach.z ? 1 : 2;
  Vector3 normal(0);
  normal[axis] = point[axis] > 0 ? 1.0f : -1.0f;
  return LocalHit{entry, normal};
}

bool BoxCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const Vector3 between = Object().ToWorld(Centre) - Vector3(boxToWorld[3]);
  return BoxesOverlap(HalfEdges(boxToWorld, halfSize), HalfEdges(Object().LocalToWorld(), Size / 2.0f), between);
}

void BoxCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<BoxCollider&>(copy).Centre = Centre;
  static_cast<BoxCollider&>(copy).Size = Size;
}

}  // namespace plom
