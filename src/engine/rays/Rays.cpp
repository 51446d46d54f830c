#include "Rays.h"

#include <cstring>

#include "MeshTree.h"
#include "Renderer.h"

namespace plom {
namespace {

// Enabled colliders with a tree of boxes over them. The tree is refitted when a ray finds that something has moved, and
// built anew when colliders have come or gone.
class BroadPhase {
 public:
  void Add(Collider* collider) {
    _colliders.push_back(collider);
    _isStale = true;
  }
  void Remove(Collider* collider) {
    const auto place = std::find(_colliders.rbegin(), _colliders.rend(), collider);
    if (place == _colliders.rend()) return;
    *place = _colliders.back();
    _colliders.pop_back();
    _isStale = true;
  }

  // Calls visit(collider) for each one whose box the ray meets before visit's limit.
  template <class Visit>
  void Along(const Ray& ray, const float& limit, Visit&& visit) {
    Update();
    const Vector3 inverse = 1.0f / ray.Direction;
    Walk([&](const Bounds& box) {
      float entry;
      return MeetsBox(box, ray.Origin, inverse, limit, entry);
    }, visit);
  }

  template <class Visit>
  void Within(const Bounds& area, Visit&& visit) {
    Update();
    Walk([&](const Bounds& box) { return box.Intersects(area); }, visit);
  }

 private:
  struct Node {
    Bounds Box;
    std::uint32_t First;
    std::uint32_t Count;  // of colliders; 0 for an inner node
  };

  void Update() {
    if (_isStale) {
      Build();
      return;
    }
    bool hasMoved = false;
    for (std::size_t i = 0; i < _colliders.size(); ++i) {
      const Bounds& bounds = _colliders[i]->CachedBounds();
      if (std::memcmp(&bounds, &_bounds[i], sizeof bounds) == 0) continue;
      _bounds[i] = bounds;
      hasMoved = true;
    }
    if (hasMoved) Refit();
  }

  void Build() {
    _isStale = false;
    _bounds.clear();
    for (const Collider* collider : _colliders) _bounds.push_back(collider->CachedBounds());
    _nodes.assign(1, {{}, 0, static_cast<std::uint32_t>(_colliders.size())});
    if (!_colliders.empty()) Split(0);
    Refit();
  }

  void Split(std::uint32_t index) {
    constexpr std::uint32_t SMALL = 4;
    const std::uint32_t first = _nodes[index].First, count = _nodes[index].Count;
    if (count <= SMALL) return;
    Bounds middle{_bounds[first].Centre(), _bounds[first].Centre()};
    for (std::uint32_t i = first; i < first + count; ++i) middle.Include(_bounds[i].Centre());
    const Vector3 size = middle.Size();
    const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    std::vector<std::pair<float, std::uint32_t>> order;
    for (std::uint32_t i = first; i < first + count; ++i) order.emplace_back(_bounds[i].Centre()[axis], i);
    const std::uint32_t half = count / 2;
    std::nth_element(order.begin(), order.begin() + half, order.end());
    std::vector<Collider*> colliders;
    std::vector<Bounds> bounds;
    for (const auto& [place, i] : order) {
      colliders.push_back(_colliders[i]);
      bounds.push_back(_bounds[i]);
    }
    std::copy(colliders.begin(), colliders.end(), _colliders.begin() + first);
    std::copy(bounds.begin(), bounds.end(), _bounds.begin() + first);
    const auto child = static_cast<std::uint32_t>(_nodes.size());
    _nodes.push_back({{}, first, half});
    _nodes.push_back({{}, first + half, count - half});
    _nodes[index] = {{}, child, 0};
    Split(child);
    Split(child + 1);
  }

  // Children lie behind their parents.
  void Refit() {
    for (std::size_t i = _nodes.size(); i-- > 0;) {
      Node& node = _nodes[i];
      if (node.Count > 0) {
        node.Box = _bounds[node.First];
        for (std::uint32_t c = node.First; c < node.First + node.Count; ++c) node.Box.Include(_bounds[c]);
      } else if (!_colliders.empty()) {
        node.Box = _nodes[node.First].Box;
        node.Box.Include(_nodes[node.First + 1].Box);
      }
    }
  }

  template <class Meets, class Visit>
  void Walk(Meets&& meets, Visit&& visit) const {
    if (_colliders.empty()) return;
    std::vector<std::uint32_t> stack{0};
    while (!stack.empty()) {
      const Node& node = _nodes[stack.back()];
      stack.pop_back();
      if (!meets(node.Box)) continue;
      if (node.Count == 0) {
        stack.push_back(node.First);
        stack.push_back(node.First + 1);
      }
      for (std::uint32_t c = node.First; c < node.First + node.Count; ++c)
        if (meets(_bounds[c])) visit(*_colliders[c]);
    }
  }

  std::vector<Collider*> _colliders;
  std::vector<Bounds> _bounds;
  std::vector<Node> _nodes;
  bool _isStale = true;
};

BroadPhase& All() {
  static BroadPhase colliders;
  return colliders;
}

std::uint64_t BytesOf(const Vector3& a, const Vector3& b) {
  std::uint64_t hash = 1469598103934665603u;
  for (const float value : {a.x, a.y, a.z, b.x, b.y, b.z}) {
    std::uint32_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    hash = (hash ^ bits) * 1099511628211u;
  }
  return hash;
}

// The corner distances of a box collider's place in another box's frame, by the separating axes of two boxes.
bool BoxesOverlap(const Matrix4& placeOfA, const Vector3& halfA, const Matrix4& placeOfB, const Vector3& halfB) {
  const std::array<Vector3, 3> a{Vector3(placeOfA[0]) * halfA.x, Vector3(placeOfA[1]) * halfA.y, Vector3(placeOfA[2]) * halfA.z};
  const std::array<Vector3, 3> b{Vector3(placeOfB[0]) * halfB.x, Vector3(placeOfB[1]) * halfB.y, Vector3(placeOfB[2]) * halfB.z};
  const Vector3 between = Vector3(placeOfB[3] - placeOfA[3]);
  const auto isApart = [&](const Vector3& axis) {
    if (glm::dot(axis, axis) < 1e-12f) return false;
    float reach = 0;
    for (const auto& edges : {a, b})
      for (const Vector3& edge : edges) reach += std::abs(glm::dot(edge, axis));
    return std::abs(glm::dot(between, axis)) > reach;
  };
  for (int i = 0; i < 3; ++i) {
    if (isApart(glm::cross(a[i], a[(i + 1) % 3])) || isApart(glm::cross(b[i], b[(i + 1) % 3]))) return false;
    for (int j = 0; j < 3; ++j)
      if (isApart(glm::cross(a[i], b[j]))) return false;
  }
  return true;
}

Matrix4 Shifted(const Matrix4& place, const Vector3& centre) {
  Matrix4 shifted = place;
  shifted[3] = place * Vector4(centre, 1);
  return shifted;
}

}  // namespace

Collider::Collider() = default;
Collider::~Collider() = default;
void Collider::OnEnabled() { All().Add(this); }
void Collider::OnDisabled() { All().Remove(this); }

const Bounds& Collider::CachedBounds() const {
  const std::uint64_t shape = ShapeVersion();
  if (_placementVersion != Object().PlacementVersion() || _shapeVersion != shape) {
    _placementVersion = Object().PlacementVersion();
    _shapeVersion = shape;
    _bounds = WorldBounds();
  }
  return _bounds;
}

std::uint64_t BoxCollider::ShapeVersion() const { return BytesOf(Centre, Size); }
Bounds BoxCollider::WorldBounds() const { return Bounds::FromCentre(Centre, glm::abs(Size)).Transformed(Object().LocalToWorld()); }

std::optional<Collider::LocalHit> BoxCollider::Hit(const Vector3& origin, const Vector3& direction, float maximum) const {
  const Bounds box = Bounds::FromCentre(Centre, glm::abs(Size));
  if (box.Contains(origin)) return {};  // from inside there is no face to meet
  float entry;
  if (!MeetsBox(box, origin, 1.0f / direction, maximum, entry)) return {};
  const Vector3 point = (origin + direction * entry - box.Centre()) / glm::max(box.Size() / 2.0f, Vector3(1e-6f));
  const Vector3 reach = glm::abs(point);
  const int axis = reach.x >= reach.y && reach.x >= reach.z ? 0 : reach.y >= reach.z ? 1 : 2;
  Vector3 normal(0);
  normal[axis] = point[axis] > 0 ? 1.0f : -1.0f;
  return LocalHit{entry, normal};
}

bool BoxCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  return BoxesOverlap(boxToWorld, halfSize, Shifted(Object().LocalToWorld(), Centre), glm::abs(Size) / 2.0f);
}

void BoxCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<BoxCollider&>(copy).Centre = Centre;
  static_cast<BoxCollider&>(copy).Size = Size;
}

std::uint64_t SphereCollider::ShapeVersion() const { return BytesOf(Centre, Vector3(Radius)); }
Bounds SphereCollider::WorldBounds() const {
  return Bounds::FromCentre(Centre, Vector3(Radius * 2)).Transformed(Object().LocalToWorld());
}

std::optional<Collider::LocalHit> SphereCollider::Hit(const Vector3& origin, const Vector3& direction, float maximum) const {
  const Vector3 toOrigin = origin - Centre;
  const float a = glm::dot(direction, direction);
  const float b = glm::dot(toOrigin, direction);
  const float c = glm::dot(toOrigin, toOrigin) - Radius * Radius;
  const float root = b * b - a * c;
  if (c < 0 || root < 0) return {};
  const float distance = (-b - std::sqrt(root)) / a;
  if (distance < 0 || distance > maximum) return {};
  return LocalHit{distance, toOrigin + direction * distance};
}

bool SphereCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const Vector3 centre = Vector3(glm::inverse(boxToWorld) * Vector4(Object().ToWorld(Centre), 1));
  const Vector3 nearest = glm::clamp(centre, -halfSize, halfSize);
  const Vector3 scale = glm::abs(Object().WorldScale());
  return glm::distance(centre, nearest) <= Radius * std::max({scale.x, scale.y, scale.z});
}

void SphereCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<SphereCollider&>(copy).Centre = Centre;
  static_cast<SphereCollider&>(copy).Radius = Radius;
}

void MeshCollider::SetMesh(MeshPtr mesh) { _mesh = std::move(mesh); }

MeshPtr MeshCollider::ActiveMesh() const {
  if (_mesh) return _mesh;
  const auto* renderer = Object().Get<MeshRenderer>();
  return renderer ? renderer->SharedMesh() : nullptr;
}

std::uint64_t MeshCollider::ShapeVersion() const {
  const MeshPtr mesh = ActiveMesh();
  return mesh ? reinterpret_cast<std::uint64_t>(mesh.get()) ^ static_cast<std::uint64_t>(mesh->Version()) << 48 : 0;
}

Bounds MeshCollider::WorldBounds() const {
  const MeshPtr mesh = ActiveMesh();
  return (mesh ? mesh->LocalBounds() : Bounds()).Transformed(Object().LocalToWorld());
}

std::optional<Collider::LocalHit> MeshCollider::Hit(const Vector3& origin, const Vector3& direction, float maximum) const {
  const MeshPtr mesh = ActiveMesh();
  return mesh ? MeshTree::Of(mesh)->Hit(origin, direction, maximum) : std::nullopt;
}

bool MeshCollider::Overlaps(const Matrix4& boxToWorld, const Vector3& halfSize) const {
  const MeshPtr mesh = ActiveMesh();
  return mesh && MeshTree::Of(mesh)->Overlaps(glm::inverse(boxToWorld) * Object().LocalToWorld(), halfSize);
}

void MeshCollider::CopyTo(Component& copy, const CopyMap& map) const {
  Component::CopyTo(copy, map);
  static_cast<MeshCollider&>(copy)._mesh = _mesh;
}

bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit) {
  hit = {};
  if (!collider.IsActiveAndEnabled()) return false;
  // In local space the direction keeps the scale, so that distances stay metres of the world. A mirrored place would turn
  // faces inside out: the ray is mirrored back by the same matrix, and so are they.
  const Matrix4& place = collider.Object().LocalToWorld();
  const Matrix4 toLocal = glm::inverse(place);
  const Vector3 origin = Vector3(toLocal * Vector4(ray.Origin, 1));
  const Vector3 direction = Vector3(toLocal * Vector4(ray.Direction, 0));
  const auto local = collider.Hit(origin, direction, maximumMetres);
  if (!local) return false;
  hit.Target = const_cast<Collider*>(&collider);
  hit.DistanceMetres = local->Distance;
  hit.Point = ray.At(local->Distance);
  hit.Normal = glm::normalize(glm::transpose(glm::mat3(toLocal)) * local->Normal);
  hit.Triangle = local->Triangle;
  return true;
}

bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  hit = {};
  float limit = maximumMetres;
  All().Along(ray, limit, [&](const Collider& collider) {
    RayHit candidate;
    if (!(layerMask >> collider.Object().Layer() & 1) || !CastRay(collider, ray, limit, candidate)) return;
    hit = candidate;
    limit = candidate.DistanceMetres;
  });
  return static_cast<bool>(hit.Target);
}

std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask) {
  std::vector<RayHit> hits;
  All().Along(ray, maximumMetres, [&](const Collider& collider) {
    RayHit hit;
    if (layerMask >> collider.Object().Layer() & 1 && CastRay(collider, ray, maximumMetres, hit)) hits.push_back(hit);
  });
  std::sort(hits.begin(), hits.end(), [](const RayHit& a, const RayHit& b) { return a.DistanceMetres < b.DistanceMetres; });
  return hits;
}

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask) {
  Matrix4 place = glm::mat4_cast(rotation);
  place[3] = Vector4(centre, 1);
  std::vector<Ref<Collider>> found;
  All().Within(Bounds::FromCentre(Vector3(0), halfSize * 2.0f).Transformed(place), [&](Collider& collider) {
    if (layerMask >> collider.Object().Layer() & 1 && collider.Overlaps(place, halfSize)) found.emplace_back(&collider);
  });
  return found;
}

}  // namespace plom
