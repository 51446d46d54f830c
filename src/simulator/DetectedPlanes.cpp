#include "DetectedPlanes.h"

#include "Clock.h"
#include "Placement.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float REACH = 5;            // metres from the phone
constexpr float PATCH_SIZE = 2;       // metres
constexpr float PATCH_OFFSET = 0.3f;  // metres that all patches are shifted: users at whole metres are not on a border

int PatchAt(float metres) { return static_cast<int>(std::floor((metres - PATCH_OFFSET) / PATCH_SIZE)); }
float CentreOf(int patch) { return (static_cast<float>(patch) + 0.5f) * PATCH_SIZE + PATCH_OFFSET; }

Vector2 Extent(const ArPlane& plane) { return plane.Boundary.front(); }

}  // namespace

DetectedPlanes::DetectedPlanes(const Scenario& scenario) {
  if (const FileLine* floors = scenario.Line("floors"))
    _maxHeightError = static_cast<float>(floors->Number(0, "metres by which they are uneven"));
  for (const char* command : {"house", "table", "hedge", "trench"})
    for (const FileLine& line : scenario.Lines(command)) {
      const auto number = [&](std::size_t i, const char* meaning) {
        return static_cast<float>(line.Number(i, meaning));
      };
      const Vector3 corner(number(0, "metres east"), 0, number(1, "metres north"));
      const Vector3 size(number(2, "a width"), number(4, "a height or a depth"), number(3, "a depth"));
      const Vector3 centre = corner + size / 2.0f;
      if (line.Command() != "house") {
        const float height = line.Command() == "trench" ? -size.y : size.y;
        Add(ArPlaneAlignment::HorizontalUp, {centre.x, height, centre.z}, 0, {size.x, size.z});
        if (line.Command() == "hedge") _opaquePlaneIds.push_back(_surfaces.back().Id);
        continue;
      }
      Add(ArPlaneAlignment::Vertical, {centre.x, centre.y, corner.z + size.z}, 0, {size.x, size.y});
      Add(ArPlaneAlignment::Vertical, {corner.x + size.x, centre.y, centre.z}, 90, {size.z, size.y});
      Add(ArPlaneAlignment::Vertical, {centre.x, centre.y, corner.z}, 180, {size.x, size.y});
      Add(ArPlaneAlignment::Vertical, {corner.x, centre.y, centre.z}, 270, {size.z, size.y});
    }
}

void DetectedPlanes::Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees,
                         const glm::vec2& size) {
  // Tilts vertical planes, so that their normal points in the direction of the heading.
  const float tilt = alignment == ArPlaneAlignment::Vertical ? 90 : 0;
  const Vector2 halfSize = size / 2.0f;
  _surfaces.push_back({Guid::New(),
                       alignment,
                       {centre, FromEuler({tilt, headingDegrees, 0})},
                       {halfSize, {halfSize.x, -halfSize.y}, -halfSize, {-halfSize.x, halfSize.y}}});
}

void DetectedPlanes::SetVehicleFloor(const std::optional<glm::vec3>& centre) {
  constexpr float SIDE = 1.8f;  // metres
  std::erase_if(_surfaces, [&](const ArPlane& surface) { return surface.Id == _vehicleFloorId; });
  if (!centre) return;
  Add(ArPlaneAlignment::HorizontalUp, *centre, 0, {SIDE, SIDE});
  _surfaces.back().Id = _vehicleFloorId;
}

void DetectedPlanes::RemoveHiddenHits(std::vector<ArHit>& hits) const {
  const auto top = std::ranges::find_if(hits, [&](const ArHit& hit) {
    return hit.TrackedId == _vehicleFloorId ||
           std::ranges::find(_opaquePlaneIds, hit.TrackedId) != _opaquePlaneIds.end();
  });
  if (top != hits.end()) hits.erase(top + 1, hits.end());
}

std::vector<ArPlane> DetectedPlanes::Near(const glm::vec3& phone) const {
  std::vector<ArPlane> nearPlanes;
  for (const ArPlane& surface : _surfaces) {
    const Vector3 inside = glm::inverse(surface.Centre.Rotation) * (phone - surface.Centre.Position);
    const Vector2 beside = glm::max(glm::abs(Vector2(inside.x, inside.z)) - Extent(surface), Vector2(0));
    if (inside.y > 0 && glm::length(Vector3(beside, inside.y)) < REACH) nearPlanes.push_back(surface);
  }
  return nearPlanes;
}

std::vector<ArPlane> DetectedPlanes::GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground) {
  std::vector<ArPlane> patches;
  for (int east = PatchAt(phone.x - reachMetres); east <= PatchAt(phone.x + reachMetres); ++east)
    for (int north = PatchAt(phone.z - reachMetres); north <= PatchAt(phone.z + reachMetres); ++north) {
      const Vector3 centre(CentreOf(east), 0, CentreOf(north));
      if (glm::distance(Vector2(centre.x, centre.z), Vector2(phone.x, phone.z)) > reachMetres) continue;
      if (!_maxHeightError) DetectPatch({east, north});
      const auto patch = _groundPatches.find({east, north});
      if (patch == _groundPatches.end() || patch->second.FoundAt > CurrentClock().FrameSeconds()) continue;
      const auto slopeAlong = [&](const Vector3& offset) {
        const Vector3 from = centre - offset, to = centre + offset;
        return static_cast<float>(ground.HeightAt(to.x, to.z) - ground.HeightAt(from.x, from.z)) / PATCH_SIZE;
      };
      const Vector3 normal = glm::normalize(Vector3(-slopeAlong(RIGHT), 1, -slopeAlong(FORWARD)));
      const float halfSide = PATCH_SIZE / 2 / normal.y;  // longer on a slope, so that patches leave no gaps
      patches.push_back({patch->second.Id,
                         ArPlaneAlignment::HorizontalUp,
                         {centre + UP * patch->second.HeightError, Quaternion(UP, normal)},
                         {{halfSide, halfSide}, {halfSide, -halfSide}, {-halfSide, -halfSide}, {-halfSide, halfSide}}});
    }
  return patches;
}

void DetectedPlanes::DetectPatch(const std::pair<int, int>& patchNumbers) {
  constexpr double DELAY = 1;  // seconds until tracking reports the patch
  if (_groundPatches.contains(patchNumbers)) return;
  const float maxError = _maxHeightError.value_or(0);
  _groundPatches[patchNumbers] = {Guid::New(), std::uniform_real_distribution(-maxError, maxError)(_random),
                                  _maxHeightError ? CurrentClock().FrameSeconds() + DELAY : 0};
}

void DetectedPlanes::ScanFrom(const TruePose& phone) {
  constexpr float MIN_COSINE = 0.87f;                     // of 30°: the largest angle at which the phone sees a patch
  if (!_maxHeightError || phone.Position.y <= 0) return;  // from a trench, the user does not see the street
  const Vector3 &position = phone.Position, viewDirection = phone.Rotation() * FORWARD;
  DetectPatch({PatchAt(position.x), PatchAt(position.z)});
  for (int east = PatchAt(position.x - REACH); east <= PatchAt(position.x + REACH); ++east)
    for (int north = PatchAt(position.z - REACH); north <= PatchAt(position.z + REACH); ++north) {
      const Vector3 direction = Vector3(CentreOf(east), 0, CentreOf(north)) - position;
      if (glm::dot(glm::normalize(direction), viewDirection) > MIN_COSINE) DetectPatch({east, north});
    }
}

std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection) {
  const Vector3 normal = plane.Centre.Rotation * UP;
  const float approach = -glm::dot(unitDirection, normal), height = glm::dot(origin - plane.Centre.Position, normal);
  if (!(approach > 0) || height < 0) return std::nullopt;  // !(…) is also true for NaN, if the ray has no direction
  ArHit hit;
  hit.TrackedId = plane.Id;
  hit.DistanceMetres = height / approach;
  hit.At = {origin + unitDirection * hit.DistanceMetres, plane.Centre.Rotation};
  const Vector3 inside = glm::abs(glm::inverse(plane.Centre.Rotation) * (hit.At.Position - plane.Centre.Position));
  const bool isWithin = inside.x <= Extent(plane).x && inside.z <= Extent(plane).y;
  hit.Kind = isWithin ? ArHitKind::PlaneWithinBoundary : ArHitKind::PlaneInfinite;
  return hit;
}

}  // namespace plom
