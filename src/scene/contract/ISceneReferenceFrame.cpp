#include "ISceneReferenceFrame.h"

#include "SceneExtensions.h"

namespace plom {

void ISceneReferenceFrame::MoveAlongGround(const std::function<void()>& move) {
  const float cameraHeight = HeightAboveTerrain(MainCamera().Position());
  move();
  if (const float verticalDrift = ApplyClimbAndFindDrift(cameraHeight); verticalDrift != 0)
    LiftSceneRoot(verticalDrift);
}

}  // namespace plom
