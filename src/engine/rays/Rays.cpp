#include "Rays.h"

#include "ColliderTree.h"
#include "LocalFrame.h"
#include "Renderer.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

bool IsOn(const Collider& collider, std::uint32_t layerMask) { return layerMask >> collider.Object().Layer() & 1; }

ClipPlane& Cut() {
  static ClipPlane plane;
  return plane;
}

// So many metres of a ray lie before the plane.
float MetresCutAway(const Ray& ray) {
  const float before = glm::dot(Cut().Point - ray.Origin, Cut().Normal), ahead = glm::dot(ray.Direction, Cut().Normal);
  if (before <= 0) return 0;
  return ahead > 0 ? before / ahead : std::numeric_limits<float>::infinity();
}

bool MayBeCut(const Collider& collider) {
  const auto* renderer = collider.Object().Get<Renderer>();
  if (!renderer || renderer->SharedMaterials().empty()) return false;
  const MaterialPtr& material = renderer->SharedMaterials().front();
  return material && material->CurrentLook().Shader->IsCut;
}

// Leads a ray into the space of one collider after another. Many share the place of the last one, as lines do.
class Caster {
 public:
  explicit Caster(const Ray& ray) : _ray(ray), _cutAway(MetresCutAway(ray)) {}

  bool Meets(const Collider& collider, float maximumMetres, RayHit& hit) {
    hit = {};
    Enter(collider.Object());
    if (_frame->HasZeroScale()) return false;
    const float start = _cutAway > 0 && MayBeCut(collider) ? _cutAway : 0;
    if (start >= maximumMetres) return false;
    const auto local = collider.Hit(_origin + _direction * start, _direction, maximumMetres - start);
    if (!local) return false;  // as most of those whose box lies on the way
    const float distance = start + local->Distance;
    const Ref<Collider> target = const_cast<Collider*>(&collider);  // none once it is destroyed
    if (!target || !collider.IsActiveAndEnabled()) return false;
    hit = {target, _ray.At(distance), _frame->NormalToWorld(local->Normal), distance, local->Triangle};
    return true;
  }

 private:
  // The local direction keeps the scale, so distances stay metres of the world. A mirrored object is met in its own
  // space, where its faces are not turned inside out.
  void Enter(const SceneObject& object) {
    const Matrix4& place = object.LocalToWorld();
    if (_frame && place == _place) return;
    _place = place;
    _frame.emplace(object);
    _origin = _frame->Point(_ray.Origin);
    _direction = _frame->Direction(_ray.Direction);
  }

  const Ray& _ray;
  const float _cutAway;
  Matrix4 _place{0};
  std::optional<LocalFrame> _frame;
  Vector3 _origin{0}, _direction{0};
};

}  // namespace

void SetRayClipPlane(const ClipPlane& plane) { Cut() = plane; }
const ClipPlane& RayClipPlane() { return Cut(); }

bool CastRay(const Collider& collider, const Ray& ray, float maximumMetres, RayHit& hit) {
  return Caster(ray).Meets(collider, maximumMetres, hit);
}

bool CastRay(const Ray& ray, float maximumMetres, std::uint32_t layerMask, RayHit& hit) {
  hit = {};
  float limit = maximumMetres;
  Caster caster(ray);
  ColliderTree::OfScene().Along(ray, limit, [&](const Collider& collider) {
    RayHit candidate;
    if (!IsOn(collider, layerMask) || !caster.Meets(collider, limit, candidate)) return;
    hit = candidate;
    limit = candidate.DistanceMetres;
  });
  return static_cast<bool>(hit.Target);
}

std::vector<RayHit> CastRayAll(const Ray& ray, float maximumMetres, std::uint32_t layerMask) {
  std::vector<RayHit> hits;
  Caster caster(ray);
  ColliderTree::OfScene().Along(ray, maximumMetres, [&](const Collider& collider) {
    RayHit hit;
    if (IsOn(collider, layerMask) && caster.Meets(collider, maximumMetres, hit)) hits.push_back(hit);
  });
  std::sort(hits.begin(), hits.end(),
            [](const RayHit& a, const RayHit& b) { return a.DistanceMetres < b.DistanceMetres; });
  return hits;
}

std::vector<Ref<Collider>> OverlapBox(const Vector3& centre, const Vector3& halfSize, const Quaternion& rotation,
                                      std::uint32_t layerMask) {
  Matrix4 place = glm::mat4_cast(rotation);
  place[3] = Vector4(centre, 1);
  std::vector<Ref<Collider>> found;
  ColliderTree::OfScene().Within(Bounds{-halfSize, halfSize}.Transformed(place), [&](Collider& collider) {
    const Ref<Collider> target(&collider);
    if (target && IsOn(collider, layerMask) && collider.Overlaps(place, halfSize)) found.push_back(target);
  });
  return found;
}

}  // namespace plom
