#include "GroundLift.h"

#include <cmath>

namespace plom {

void GroundLift::Follow(const Terrain& terrain) {
  if (terrain.IsReliefShown)
    _climbed = 0;
  else if (terrain.Rise)
    Climb(*terrain.Rise);
}

float GroundLift::Measure(float groundHeight, const Terrain& terrain) {
  Follow(terrain);
  if (terrain.Rise) return groundHeight - *terrain.Rise;
  if (!terrain.IsReliefShown) Climb(groundHeight);
  return 0;
}

// Thousands of things follow the flat ground: not for every millimetre.
void GroundLift::Climb(float metres) {
  constexpr float LEAST = 0.01f;  // metres
  if (std::abs(metres - _climbed) >= LEAST) _climbed = metres;
}

}  // namespace plom
