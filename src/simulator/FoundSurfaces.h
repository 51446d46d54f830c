// What tracking finds beside the ground: the walls of houses and the tops of tables near the phone. All in the site's
// frame: metres east, above the ground, north.
#pragma once

#include <vector>

#include "ArSession.h"
#include "Scenario.h"

namespace plom {

class FoundSurfaces {
 public:
  explicit FoundSurfaces(const Scenario& scenario);

  std::vector<ArPlane> Near(const glm::vec3& phone) const;

 private:
  void Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees, const glm::vec2& size);

  std::vector<ArPlane> _surfaces;
};

// Where a ray meets the plane, whether within its boundary or not; none from behind or beside it.
std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection);

}  // namespace plom
