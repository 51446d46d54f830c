#include "PitWatcher.h"

#include "Scene.h"

namespace plom {
namespace {

// Seen from above.
bool MeetsPit(const PitViewConfiguration& pit, const Bounds& bounds) {
  const Vector3 away = pit.Position - glm::clamp(pit.Position, bounds.Minimum, bounds.Maximum);
  return pit.Diameter > 0 && std::hypot(away.x, away.z) < pit.Diameter / 2;
}

}  // namespace

void PitWatcher::OnFirstFrame() {
  _pit = &SingletonOf<ScenePit>();
  _display = &SingletonOf<ISceneDisplay>();
}

void PitWatcher::OnEveryFrame() {
  const bool isThroughBands = _display->GetCurrentRenderMode() == RenderMode::PortalMode;  // it shows what lies below
  const PitViewConfiguration now = isThroughBands ? PitViewConfiguration() : _pit->Configuration;
  if (now == _cut) return;
  _cut = now;
  for (ProjectionRenderer* band : Object().GetAllInChildren<ProjectionRenderer>(true))
    if (!band->IsBuilt() || band->_isCut || MeetsPit(_cut, band->Object().Get<MeshRenderer>()->CachedBounds()))
      band->Rebuild();
}

std::optional<PitOpening> PitWatcher::OpeningUnder(const ProjectionRenderer& band) const {
  if (_cut.Diameter <= 0 || band.Vertices().empty()) return std::nullopt;
  Bounds bounds{band.Vertices().front(), band.Vertices().front()};
  for (const Vector3& vertex : band.Vertices()) bounds.Include(vertex);
  bounds.Minimum -= Vector3(band.DashWidth);
  bounds.Maximum += Vector3(band.DashWidth);
  if (!MeetsPit(_cut, bounds.Transformed(band.Object().LocalToWorld()))) return std::nullopt;
  return PitOpening{band.Object().ToLocal(_cut.Position), _cut.Diameter / 2, _cut.Height};
}

bool PitWatcher::IsOverPit(const Vector3& worldPoint) const {
  const Vector3 away = worldPoint - _cut.Position;
  return std::hypot(away.x, away.z) < _cut.Diameter / 2;
}

}  // namespace plom
