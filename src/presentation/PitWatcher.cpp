#include "PitWatcher.h"

#include "HorizontalBounds.h"
#include "Scene.h"

namespace plom {

void PitWatcher::OnFirstFrame() {
  _scenePit = &SingletonOf<ScenePit>();
  _sceneDisplay = &SingletonOf<ISceneDisplay>();
}

void PitWatcher::OnEveryFrame() {
  // In portal mode, the pit is visible through the marks, so they need no gap.
  const bool isPortal = _sceneDisplay->GetCurrentRenderMode() == RenderMode::PortalMode;
  const PitViewConfiguration currentPit = isPortal ? PitViewConfiguration() : _scenePit->Configuration;
  if (currentPit == _cutPit) return;
  _cutPit = currentPit;
  const Vector3 pit = Object().ToLocal(_cutPit.Position);
  for (const auto& [mark, builtMark] : _builtMarks)
    if (builtMark.IsCut || MeetsPit(builtMark.Extent, pit)) mark->Rebuild();
}

std::optional<PitOpening> PitWatcher::FindPitBelow(ProjectionRenderer& mark) {
  Bounds extent = HorizontalBounds(mark.Object(), Object());
  extent.Minimum -= Vector3(mark.DashWidth);
  extent.Maximum += Vector3(mark.DashWidth);
  const bool isCut = MeetsPit(extent, Object().ToLocal(_cutPit.Position));
  _builtMarks[&mark] = {extent, isCut};
  if (!isCut) return std::nullopt;
  return PitOpening{mark.Object().ToLocal(_cutPit.Position), _cutPit.Diameter / 2, _cutPit.Height};
}

bool PitWatcher::MeetsPit(const Bounds& extent, const Vector3& pit) const {
  return _cutPit.Diameter > 0 && HorizontalDistance(pit, extent) < _cutPit.Diameter / 2;
}

bool PitWatcher::IsOverPit(const Vector3& worldPoint) const {
  const Vector3 offset = worldPoint - _cutPit.Position;
  return std::hypot(offset.x, offset.z) < _cutPit.Diameter / 2;
}

}  // namespace plom
