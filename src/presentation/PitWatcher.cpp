#include "PitWatcher.h"

#include "HorizontalBounds.h"
#include "Scene.h"

namespace plom {

void PitWatcher::OnFirstFrame() {
  _pit = &SingletonOf<ScenePit>();
  _display = &SingletonOf<ISceneDisplay>();
}

void PitWatcher::OnEveryFrame() {
  const bool isThroughBands = _display->GetCurrentRenderMode() == RenderMode::PortalMode;  // it shows what lies below
  const PitViewConfiguration now = isThroughBands ? PitViewConfiguration() : _pit->Configuration;
  if (now == _cut) return;
  _cut = now;
  const Vector3 pit = Object().ToLocal(_cut.Position);
  for (const auto& [band, built] : _bands)
    if (built.IsCut || MeetsPit(built.Extent, pit)) band->Rebuild();
}

std::optional<PitOpening> PitWatcher::OpeningUnder(ProjectionRenderer& band) {
  Bounds extent = HorizontalBounds(band.Object(), Object());
  extent.Minimum -= Vector3(band.DashWidth);
  extent.Maximum += Vector3(band.DashWidth);
  const bool isCut = MeetsPit(extent, Object().ToLocal(_cut.Position));
  _bands[&band] = {extent, isCut};
  if (!isCut) return std::nullopt;
  return PitOpening{band.Object().ToLocal(_cut.Position), _cut.Diameter / 2, _cut.Height};
}

bool PitWatcher::MeetsPit(const Bounds& extent, const Vector3& pit) const {
  return _cut.Diameter > 0 && HorizontalDistance(pit, extent) < _cut.Diameter / 2;
}

bool PitWatcher::IsOverPit(const Vector3& worldPoint) const {
  const Vector3 away = worldPoint - _cut.Position;
  return std::hypot(away.x, away.z) < _cut.Diameter / 2;
}

}  // namespace plom
