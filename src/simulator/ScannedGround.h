// What a depth sensor makes of the surroundings, piece by piece as the phone is carried past them: the ground with its
// trenches, kerbs and tables, in the site's frame.
#pragma once

#include <set>

#include "ArSession.h"
#include "Scenario.h"

namespace plom {

class ScannedGround {
 public:
  explicit ScannedGround(const Scenario& scenario);

  void Forget() { _cells.clear(); }
  bool ScanFrom(const glm::vec3& phone);  // true when there is something new
  ArMeshChunk Mesh() const;

 private:
  struct Step {  // up or down
    glm::vec2 SouthWest, NorthEast;
    float Height;
  };
  float HeightAt(const glm::vec2& place) const;

  std::vector<Step> _steps;
  std::set<std::pair<int, int>> _cells;  // by their south-western corners
};

}  // namespace plom
