#include "SphereCollider.h"

#include "LocalFrame.h"

namespace plom {

Bounds SphereCollider::BoundsAt(const Matrix4& place) const {
  return Bounds::FromCentre(Centre, Vector3(Radius * 2)).Transformed(place);
}

bool SphereCollider::HasNewShape() const {
  if (Centre == _knownCentre && Radius == _knownRadius) return false;
  _knownCentre = Centre;
  _knownRadius = Radius;
  return true;
}

std::optional<Collider::LocalHit> SphereCollider::Hit(const Vector3& origin, const Vector3& direction,
                                                      float maximum) const {
  // In double precision: from a kilometre away the squares hide the radius.
  const glm::dvec3 toOrigin = glm::dvec3(origin) - glm::dvec3(Centre), way(direction);
  const double a = glm::dot(way, way);
  const double b = glm::dot(toOrigin, way);
  const double c = glm::dot(toOrigin, toOrigin) - static_cast<double>(Radius) * Radius;
  const double root = b * b - a * c;
  if (c < 0 || root < 0) return {};
  const double distance = (-b - std::sqrt(root)) / a;
  if (!(distance >= 0 && distance <= maximum)) return {};
  return LocalHit{static_cast<float>(distance), Vector3(toOrigin + way * distance)};
}

// In the sphere's space the box leans when the scale is uneven: its point nearest to the centre is found edge by edge.
bool SphereCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const LocalFrame frame(Object());
  if (frame.HasZeroScale()) return false;
  Vector3 nearest = frame.Point(Vector3(boxToWorld[3])) - Centre;
  std::array<Vector3, 3> edges;
  for (int i = 0; i < 3; ++i) edges[i] = frame.Direction(Vector3(boxToWorld[i])) * halfSize[i];
  Vector3 along(0);  // -1 to 1 on each half edge
  constexpr int ROUNDS = 32;
  for (int i = 0; i < 3 * ROUNDS; ++i) {
    const Vector3& edge = edges[i % 3];
    const float square = glm::dot(edge, edge);
    if (square == 0) continue;
    const float now = std::clamp(along[i % 3] - glm::dot(edge, nearest) / square, -1.0f, 1.0f);
    nearest += edge * (now - along[i % 3]);
    along[i % 3] = now;
  }
  return glm::length(nearest) <= Radius;
}

void SphereCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<SphereCollider&>(copy).Centre = Centre;
  static_cast<SphereCollider&>(copy).Radius = Radius;
}

}  // namespace plom
