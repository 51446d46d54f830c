// What tracking finds near the phone: the ground in patches, the walls of houses, the tops of tables and hedges, the
// floors of trenches. All in the site's frame: metres east, above the ground there, north.
#pragma once

#include <map>
#include <optional>
#include <random>
#include <vector>

#include "ArSession.h"
#include "Scenario.h"
#include "SimulatedWalk.h"

namespace plom {

class SiteGround;

class DetectedPlanes {
 public:
  explicit DetectedPlanes(const Scenario& scenario);

  std::vector<ArPlane> Near(const glm::vec3& phone) const;  // but for the ground
  // Squares of 2 m that lie on its slope, as far as the reach. With a line "floors" only those that the phone has
  // looked at or was carried over, a second later, and none lies quite right.
  std::vector<ArPlane> GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground);
  void ScanFrom(const TruePose& phone);
  void ForgetGround() { _patches.clear(); }
  // A lorry's bed or the floor of a cab stands there, or has driven away.
  void SetVehicleFloor(const std::optional<glm::vec3>& middle);
  // Nothing is found below a bed or a hedge. From near to far.
  void RemoveHiddenHits(std::vector<ArHit>& hits) const;

 private:
  void FindPatch(const std::pair<int, int>& place);
  void Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees, const glm::vec2& size);

  std::vector<ArPlane> _surfaces;
  std::vector<Guid> _opaque;
  const Guid _bed = Guid::New();
  struct Patch {
    Guid Id;
    float TooHigh;   // metres
    double FoundAt;  // seconds
  };
  std::map<std::pair<int, int>, Patch> _patches;  // by their places
  std::optional<float> _unevenMetres;             // none where all of the ground is found, and lies right
  std::minstd_rand _random;
};

// Where a ray meets the plane, whether within its boundary or not; none from behind or beside it.
std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection);

}  // namespace plom
