#include "GroundLift.h"

#include <cmath>

namespace plom {

void GroundLift::UpdateFlatGroundHeight(const Terrain& terrain) {
  if (terrain.IsReliefShown)
    _flatGroundOffset = 0;
  else if (terrain.HeightAboveSceneStart)
    SetFlatGroundOffset(*terrain.HeightAboveSceneStart);
}

float GroundLift::ApplyClimbAndFindDrift(float groundHeight, const Terrain& terrain) {
  UpdateFlatGroundHeight(terrain);
  if (terrain.HeightAboveSceneStart) return groundHeight - *terrain.HeightAboveSceneStart;
  if (!terrain.IsReliefShown) SetFlatGroundOffset(groundHeight);
  return 0;
}

// Ignores changes below 1 cm, because thousands of objects move with the flat ground.
void GroundLift::SetFlatGroundOffset(float metres) {
  constexpr float MIN_OFFSET_CHANGE = 0.01f;  // metres
  if (std::abs(metres - _flatGroundOffset) >= MIN_OFFSET_CHANGE) _flatGroundOffset = metres;
}

}  // namespace plom
