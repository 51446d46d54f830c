// What tracking finds near the phone: the ground in patches, the walls of houses, the tops of tables and the floors of
// trenches. All in the site's frame: metres east, above the ground there, north.
#pragma once

#include <map>
#include <vector>

#include "ArSession.h"
#include "Scenario.h"

namespace plom {

class SiteGround;

class FoundSurfaces {
 public:
  explicit FoundSurfaces(const Scenario& scenario);

  std::vector<ArPlane> Near(const glm::vec3& phone) const;  // but for the ground
  // Squares of 2 m that lie on its slope, as far as the reach.
  std::vector<ArPlane> GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground);

 private:
  void Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees, const glm::vec2& size);

  std::vector<ArPlane> _surfaces;
  std::map<std::pair<int, int>, Guid> _patches;  // by their places
};

// Where a ray meets the plane, whether within its boundary or not; none from behind or beside it.
std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection);

}  // namespace plom
