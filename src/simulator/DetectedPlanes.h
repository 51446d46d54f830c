// The planes that tracking detects near the phone: the ground in patches, the walls of houses, the tops of tables and
// hedges, and the floors of trenches. Positions are metres east, above the ground, and north of the site's origin.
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

  std::vector<ArPlane> Near(const glm::vec3& phone) const;  // without the ground
  // Returns the ground near the phone as squares of 2 m with its slope. If the scenario has a line "floors", the
  // squares have height errors, and each appears one second after the phone has looked at it or passed over it.
  std::vector<ArPlane> GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground);
  void ScanFrom(const TruePose& phone);
  void ClearGround() { _groundPatches.clear(); }
  // Adds or moves the floor of a vehicle. std::nullopt removes it.
  void SetVehicleFloor(const std::optional<glm::vec3>& centre);
  // Removes a ray's hits behind the floor of a vehicle or the top of a hedge. The nearest hit must come first.
  void RemoveHiddenHits(std::vector<ArHit>& hits) const;

 private:
  void DetectPatch(const std::pair<int, int>& patchNumbers);
  void Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees, const glm::vec2& size);

  std::vector<ArPlane> _surfaces;
  std::vector<Guid> _opaquePlaneIds;
  const Guid _vehicleFloorId = Guid::New();
  struct Patch {
    Guid Id;
    float HeightError;  // metres
    double FoundAt;     // monotonic seconds
  };
  std::map<std::pair<int, int>, Patch> _groundPatches;  // by the patch's numbers to the east and north
  std::optional<float> _maxHeightError;                 // empty if all of the ground is detected, without errors
  std::minstd_rand _random;
};

// Returns where a ray hits the plane, also outside of its boundary. Returns std::nullopt for rays from behind, and for
// rays that do not approach the plane.
std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection);

}  // namespace plom
