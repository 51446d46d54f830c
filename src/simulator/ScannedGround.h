// The mesh that a depth sensor makes of the surroundings. It grows as the phone passes them, and contains the ground
// with trenches, tables, hedges and houses. Positions are those of the site.
#pragma once

#include <set>

#include "ArSession.h"
#include "Scenario.h"

namespace plom {

class ScannedGround {
 public:
  explicit ScannedGround(const Scenario& scenario);

  void Clear() { _scannedCells.clear(); }
  bool ScanFrom(const glm::vec3& phone);  // true if the mesh has grown
  ArMeshChunk Mesh() const;

 private:
  struct Step {  // a part that is higher or lower than the ground
    glm::vec2 SouthWest, NorthEast;
    float Height;
  };
  float HeightAt(const glm::vec2& position) const;

  std::vector<Step> _steps;
  std::set<std::pair<int, int>> _scannedCells;  // by their south-western corners
};

}  // namespace plom
