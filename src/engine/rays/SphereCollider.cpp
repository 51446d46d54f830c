#include "SphereCollider.h"

#include "LocalFrame.h"

namespace plom {

Bounds SphereCollider::BoundsAt(const Matrix4& localToFrame) const {
  return Bounds::FromCentre(Centre, Vector3(Radius * 2)).Transformed(localToFrame);
}

bool SphereCollider::HasNewShape() const {
  if (Centre == _lastCentre && Radius == _lastRadius) return false;
  _lastCentre = Centre;
  _lastRadius = Radius;
  return true;
}

std::optional<Collider::LocalHit> SphereCollider::Hit(const Vector3& origin, const Vector3& direction,
                                                      float maximum) const {
  // In double precision: at a distance of one kilometre, squares in float are too coarse for the radius.
  const glm::dvec3 fromCentre = glm::dvec3(origin) - glm::dvec3(Centre), doubleDirection(direction);
  const double a = glm::dot(doubleDirection, doubleDirection);
  const double b = glm::dot(fromCentre, doubleDirection);
  const double c = glm::dot(fromCentre, fromCentre) - static_cast<double>(Radius) * Radius;
  const double root = b * b - a * c;
  if (c < 0 || root < 0) return {};
  const double distance = (-b - std::sqrt(root)) / a;
  if (!(distance >= 0 && distance <= maximum)) return {};
  return LocalHit{static_cast<float>(distance), Vector3(fromCentre + doubleDirection * distance)};
}

// An uneven scale shears the box in the sphere's local space. So the box point nearest to the centre is found by
// iteration along one edge after another.
bool SphereCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const LocalFrame frame(Object());
  if (frame.HasZeroScale()) return false;
  Vector3 nearestPoint = frame.Point(Vector3(boxToWorld[3])) - Centre;
  std::array<Vector3, 3> edges;
  for (int i = 0; i < 3; ++i) edges[i] = frame.Direction(Vector3(boxToWorld[i])) * halfSize[i];
  Vector3 offsets(0);  // of the nearest point along each half edge, from -1 to 1
  constexpr int ITERATIONS = 32;
  for (int i = 0; i < 3 * ITERATIONS; ++i) {
    const Vector3& edge = edges[i % 3];
    const float lengthSquared = glm::dot(edge, edge);
    if (lengthSquared == 0) continue;
    const float offset = std::clamp(offsets[i % 3] - glm::dot(edge, nearestPoint) / lengthSquared, -1.0f, 1.0f);
    nearestPoint += edge * (offset - offsets[i % 3]);
    offsets[i % 3] = offset;
  }
  return glm::length(nearestPoint) <= Radius;
}

void SphereCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<SphereCollider&>(copy).Centre = Centre;
  static_cast<SphereCollider&>(copy).Radius = Radius;
}

}  // namespace plom
