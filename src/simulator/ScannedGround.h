// The mesh that a depth sensor creates of the surroundings: the ground with its trenches, tables, hedges and houses.
// The mesh grows as the phone moves. Positions are metres east, above the ground, and north of the site's origin.
#pragma once

#include <set>

#include "ArSession.h"
#include "Scenario.h"

namespace plom {

class ScannedGround {
 public:
  explicit ScannedGround(const Scenario& scenario);

  void Clear() { _scannedCells.clear(); }
  bool ScanGroundFrom(const glm::vec3& phonePosition);  // true if the mesh has grown
  ArMeshChunk Mesh() const;

 private:
  struct SiteObject {  // a trench, table, hedge or house
    glm::vec2 SouthWest, NorthEast;
    float Height;  // metres above the ground, negative in a trench
  };
  float SurfaceHeightAt(const glm::vec2& position) const;

  std::vector<SiteObject> _siteObjects;
  std::set<std::pair<int, int>> _scannedCells;  // indexes to the east and north, in a grid of 10 cm
};

}  // namespace plom
