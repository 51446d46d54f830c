#include "SphereCollider.h"

#include "LocalFrame.h"

namespace plom {

Bounds SphereCollider::TransformedBounds(const Matrix4& localToFrame) const {
  return Bounds::FromCentre(Centre, Vector3(Radius * 2)).Transformed(localToFrame);
}

bool SphereCollider::DetectShapeChange() const {
  if (Centre == _lastCheckedCentre && Radius == _lastCheckedRadius) return false;
  _lastCheckedCentre = Centre;
  _lastCheckedRadius = Radius;
  return true;
}

std::optional<Collider::LocalHit> SphereCollider::FindHit(const Vector3& origin, const Vector3& direction,
                                                          float maximum) const {
  // In double precision, because the squares of distances around one kilometre are too coarse in float.
  const glm::dvec3 centreToRayOrigin = glm::dvec3(origin) - glm::dvec3(Centre), doubleDirection(direction);
  const double a = glm::dot(doubleDirection, doubleDirection);
  const double b = glm::dot(centreToRayOrigin, doubleDirection);
  const double c = glm::dot(centreToRayOrigin, centreToRayOrigin) - static_cast<double>(Radius) * Radius;
  const double discriminant = b * b - a * c;
  if (c < 0 || discriminant < 0) return {};
  const double distance = (-b - std::sqrt(discriminant)) / a;
  if (!(distance >= 0 && distance <= maximum)) return {};
  return LocalHit{static_cast<float>(distance), Vector3(centreToRayOrigin + doubleDirection * distance)};
}

// If the object has an uneven scale, the box has no right angles in the sphere's local space. So the point of the box
// that is nearest to the sphere's centre is found by iteration, along one edge after another.
bool SphereCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const LocalFrame frame(Object());
  if (frame.HasZeroScale()) return false;
  Vector3 nearestPoint = frame.PointToLocal(Vector3(boxToWorld[3])) - Centre;
  std::array<Vector3, 3> boxHalfEdges;
  for (int i = 0; i < 3; ++i) boxHalfEdges[i] = frame.DirectionToLocal(Vector3(boxToWorld[i])) * halfSize[i];
  Vector3 edgeOffsets(0);  // of nearestPoint along each half edge, from -1 to 1
  constexpr int ITERATIONS_PER_EDGE = 32;
  for (int i = 0; i < 3 * ITERATIONS_PER_EDGE; ++i) {
    const Vector3& halfEdge = boxHalfEdges[i % 3];
    const float lengthSquared = glm::dot(halfEdge, halfEdge);
    if (lengthSquared == 0) continue;
    const float edgeOffset =
        std::clamp(edgeOffsets[i % 3] - glm::dot(halfEdge, nearestPoint) / lengthSquared, -1.0f, 1.0f);
    nearestPoint += halfEdge * (edgeOffset - edgeOffsets[i % 3]);
    edgeOffsets[i % 3] = edgeOffset;
  }
  return glm::length(nearestPoint) <= Radius;
}

void SphereCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<SphereCollider&>(copy).Centre = Centre;
  static_cast<SphereCollider&>(copy).Radius = Radius;
}

}  // namespace plom
