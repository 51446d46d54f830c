#include "ISceneFrame.h"

#include "SceneExtensions.h"

namespace plom {

void ISceneFrame::MoveAlongGround(const std::function<void()>& move) {
  const float height = HeightAboveTrueGround(MainCamera().Position());
  move();
  if (const float drift = MeasureGround(height); drift != 0) LiftSceneRoot(drift);
}

}  // namespace plom
