// Computes how the scene follows a measured height of the ground. If the user has walked uphill, the flat ground and
// the objects on it are lifted to the user's feet. Objects with an absolute height stay where they are.
#pragma once

#include <optional>

namespace plom {

class GroundLift {
 public:
  // The terrain at the user's location.
  struct Terrain {
    // Metres above the ground at the scene's start; nullopt without terrain.
    std::optional<float> HeightAboveSceneStart;
    bool IsReliefShown = false;  // if false, a flat ground is shown
  };

  // Returns how many metres the flat ground is above the true ground at the scene's start.
  float FlatGroundOffset() const { return _flatGroundOffset; }

  // Moves the flat ground to the terrain's height at the user, or leaves it where it is if that height is unknown.
  // While the relief is shown, the offset is 0.
  void UpdateFlatGroundHeight(const Terrain& terrain);
  // Splits a measured height of the ground into climb and drift. groundHeight is the height of the ground below the
  // user, in metres above the ground at the scene's start. The flat ground moves by the climb. Returns the drift: how
  // far the whole scene must be lifted. Without terrain, returns 0, because drift cannot be distinguished from a climb.
  float ApplyClimbAndFindDrift(float groundHeight, const Terrain& terrain);

 private:
  void SetFlatGroundOffset(float metres);

  float _flatGroundOffset = 0;
};

}  // namespace plom
