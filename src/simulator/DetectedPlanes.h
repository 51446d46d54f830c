// The planes that tracking detects near the phone: the ground in patches, the walls of houses, the tops of tables and
// hedges, and the floors of trenches and vehicles. Positions are metres east, above the ground, and north of the site's
// origin.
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

  std::vector<ArPlane> ObjectPlanesNear(const glm::vec3& phonePosition) const;  // visible planes, without the ground
  // Returns the ground near the phone as squares of 2 m that follow its slope. If the scenario has a line "floors", the
  // squares have height errors, and each appears one second after the phone has looked at it or passed over it.
  std::vector<ArPlane> GroundPatchesNear(const glm::vec3& phonePosition, float radiusMetres, const SiteGround& ground);
  void DetectGroundPatchesFrom(const TruePose& phonePose);
  void ClearGroundPatches() { _groundPatches.clear(); }
  // Adds or moves the floor of a vehicle. std::nullopt removes it.
  void SetVehicleFloor(const std::optional<glm::vec3>& centre);
  // Removes hits that are behind the floor of a vehicle or the top of a hedge. The hits must be sorted by distance.
  void RemoveHiddenHits(std::vector<ArHit>& hits) const;

 private:
  void DetectGroundPatch(const std::pair<int, int>& patchIndexes);
  void AddObjectPlane(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees, const glm::vec2& size);

  std::vector<ArPlane> _objectPlanes;
  std::vector<Guid> _opaquePlaneIds;
  const Guid _vehicleFloorId = Guid::New();
  struct GroundPatch {
    Guid Id;
    float HeightError;  // metres
    double ReportedAt;  // tracking reports the patch from this time, in monotonic seconds
  };
  std::map<std::pair<int, int>, GroundPatch> _groundPatches;  // by indexes to the east and north
  std::optional<float> _maxHeightError;                       // metres. Empty if the scenario has no line "floors"
  std::minstd_rand _randomGenerator;
};

// Returns where a ray hits the plane, also outside of its boundary. Returns std::nullopt for rays from behind, and for
// rays that do not approach the plane.
std::optional<ArHit> CastRayAtPlane(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection);

}  // namespace plom
