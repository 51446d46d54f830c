// The one rule by which the ground follows the user: it comes to where it was measured below the phone. What he has
// climbed since the scene began is no drift: it lifts the flat ground alone, so that all the rest stays on the Earth.
#pragma once

#include <optional>

namespace plom {

class GroundLift {
 public:
  // What the terrain knows at the user's place.
  struct Terrain {
    std::optional<float> Rise;   // metres from where the scene began; none where no terrain has come
    bool IsReliefShown = false;  // else the ground is flat
  };

  // Metres of the flat ground above the true one where the scene began.
  float FlatGroundOffset() const { return _climbed; }

  // The relief was switched, or terrain has come.
  void Follow(const Terrain& terrain);
  // The ground under the user was measured, metres above where the scene began. Tells the drift: how far all that is
  // placed has to be lifted. Without terrain there is none, as all counts as climbed.
  float Measure(float groundHeight, const Terrain& terrain);

 private:
  void Climb(float metres);

  float _climbed = 0;
};

}  // namespace plom
