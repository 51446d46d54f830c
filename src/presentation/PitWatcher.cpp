/*
 * Compares the open pit with the one last cut into the marks, and rebuilds the affected marks when
 * they differ. FindPitBelow registers each mark with its bounds, which OnEveryFrame later tests
 * without measuring the marks again.
 */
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
  const bool isPortalMode = _sceneDisplay->GetCurrentRenderMode() == RenderMode::PortalMode;
  const PitViewConfiguration currentPit = isPortalMode ? PitViewConfiguration() : _scenePit->Configuration;
  if (currentPit == _pitCutIntoMarks) return;
  // Must be stored before the marks are rebuilt, because FindPitBelow and OverlapsPit read the pit
  // from this field.
  _pitCutIntoMarks = currentPit;
  const Vector3 pitPosition = Object().ToLocal(_pitCutIntoMarks.Position);
  // Marks with a gap are rebuilt even if the new pit is elsewhere; otherwise the old gap would
  // stay.
  for (const auto& [mark, watchedMark] : _watchedMarks)
    if (watchedMark.IsCut || OverlapsPit(watchedMark.MarkBounds, pitPosition)) mark->Rebuild();
}

std::optional<PitOpening> PitWatcher::FindPitBelow(ProjectionRenderer& mark) {
  Bounds markBounds = HorizontalBounds(mark.Object(), Object());
  // Widens the bounds by the dash width, so that a pit that touches only the drawn edge also
  // counts.
  markBounds.Minimum -= Vector3(mark.DashWidth);
  markBounds.Maximum += Vector3(mark.DashWidth);
  const bool isCut = OverlapsPit(markBounds, Object().ToLocal(_pitCutIntoMarks.Position));
  _watchedMarks[&mark] = {markBounds, isCut};
  if (!isCut) return std::nullopt;
  return PitOpening{mark.Object().ToLocal(_pitCutIntoMarks.Position), _pitCutIntoMarks.Diameter / 2,
                    _pitCutIntoMarks.Height};
}

bool PitWatcher::OverlapsPit(const Bounds& markBounds, const Vector3& pitPosition) const {
  return _pitCutIntoMarks.Diameter > 0 && HorizontalDistance(pitPosition, markBounds) < _pitCutIntoMarks.Diameter / 2;
}

bool PitWatcher::IsPointOverPit(const Vector3& worldPoint) const {
  const Vector3 offset = worldPoint - _pitCutIntoMarks.Position;
  return std::hypot(offset.x, offset.z) < _pitCutIntoMarks.Diameter / 2;
}

}  // namespace plom
