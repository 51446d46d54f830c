#include "ARSurfaceMock.h"

#include "EngineLog.h"
#include "Rays.h"
#include "Renderer.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

constexpr const char* LAYER_NAME = "ARSurfaceMock";
constexpr float MAX_RAY_METRES = 500;

}  // namespace

void ARSurfaceMock::OnCreated() {
  _container = SceneObject::Create("Container", &Object());
  for (int x = -GRID_SIZE; x < GRID_SIZE; ++x)
    for (int z = -GRID_SIZE; z < GRID_SIZE; ++z) {
      // Leaves out a tile only if both coordinates are odd: (-1, 3) is skipped, (0, 3) stays. In
      // C++, -1 % 2 is -1, which also counts as true, so the pattern continues across zero.
      if (x % 2 && z % 2) continue;
      const auto quad = SceneObject::Create("Quad", &*_container);
      quad->SetPosition({x, 0, z});
      quad->SetLayer(LayerByName(LAYER_NAME));
      quad->Add<MeshRenderer>().SetSharedMesh(PlaneMesh());
      quad->Add<MeshCollider>();
    }
  Hide();
}

std::optional<Vector3> ARSurfaceMock::GetIntersection(const Vector3& origin, const Vector3& direction) const {
  RayHit hit;
  if (!CastRay({origin, direction}, MAX_RAY_METRES, LayerMask(LAYER_NAME), hit)) return {};
  return hit.Point;
}

void ARSurfaceMock::OnEveryFrame() {
  // The exchange clears the flag as it reads it, so one request runs once. Moving comes before
  // logging, so that a log requested in the same frame follows the move.
  if (std::exchange(ShouldMoveToTerrain, false)) MoveFloorToTerrain();
  if (std::exchange(ShouldLogFloorPosition, false)) LogFloorPosition();
}

void ARSurfaceMock::MoveFloorToTerrain() const {
  if (!SceneManager) return;
  for (SceneObject* quad : _container->Children())
    quad->SetPosition(SceneManager->GetLandscape().GetSurfacePoint(quad->Position()));
}

void ARSurfaceMock::LogFloorPosition() {
  const auto floorPosition = GetIntersection(MainCamera().Position(), -UP);
  if (!floorPosition) return;
  WriteLog(LogKind::Warning, Format("({0:F1}, {1:F1}, {2:F1})", floorPosition->x, floorPosition->y, floorPosition->z));
  if (!ShouldMarkLoggedPosition) return;
  Destroy(_intersection);
  _intersection = SceneObject::Create("Intersection", &Object());
  _intersection->SetPosition(*floorPosition);
  _intersection->SetLocalScale(Vector3(0.1f));
  _intersection->Add<MeshRenderer>().SetSharedMesh(SphereMesh());
}

}  // namespace plom
