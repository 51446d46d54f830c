#include "ISceneReferenceFrame.h"

#include "SceneExtensions.h"

namespace plom {

void ISceneReferenceFrame::MoveAlongGround(const std::function<void()>& move) {
  const float cameraHeight = HeightAboveTrueGround(MainCamera().Position());
  move();
  if (const float drift = ApplyMeasuredGround(cameraHeight); drift != 0) LiftSceneRoot(drift);
}

}  // namespace plom
