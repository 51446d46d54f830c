#include "DetectedPlanes.h"

#include "Clock.h"
#include "Placement.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float REACH = 5;          // metres
constexpr float PATCH = 2;          // metres, the sides of the ground's pieces
constexpr float FIRST_EDGE = 0.3f;  // metres; on whole ones people would stand on two patches

int PatchAt(float metres) { return static_cast<int>(std::floor((metres - FIRST_EDGE) / PATCH)); }
float MiddleOf(int patch) { return (static_cast<float>(patch) + 0.5f) * PATCH + FIRST_EDGE; }

Vector2 Extent(const ArPlane& plane) { return plane.Boundary.front(); }

}  // namespace

DetectedPlanes::DetectedPlanes(const Scenario& scenario) {
  if (const FileLine* floors = scenario.Line("floors"))
    _unevenMetres = static_cast<float>(floors->Number(0, "metres by which they are uneven"));
  for (const char* command : {"house", "table", "hedge", "trench"})
    for (const FileLine& line : scenario.Lines(command)) {
      const auto number = [&](std::size_t i, const char* meaning) {
        return static_cast<float>(line.Number(i, meaning));
      };
      const Vector3 corner(number(0, "metres east"), 0, number(1, "metres north"));
      const Vector3 size(number(2, "a width"), number(4, "a height or a depth"), number(3, "a depth"));
      const Vector3 middle = corner + size / 2.0f;
      if (line.Command() != "house") {
        const float height = line.Command() == "trench" ? -size.y : size.y;
        Add(ArPlaneAlignment::HorizontalUp, {middle.x, height, middle.z}, 0, {size.x, size.z});
        if (line.Command() == "hedge") _opaque.push_back(_surfaces.back().Id);
        continue;
      }
      Add(ArPlaneAlignment::Vertical, {middle.x, middle.y, corner.z + size.z}, 0, {size.x, size.y});
      Add(ArPlaneAlignment::Vertical, {corner.x + size.x, middle.y, middle.z}, 90, {size.z, size.y});
      Add(ArPlaneAlignment::Vertical, {middle.x, middle.y, corner.z}, 180, {size.x, size.y});
      Add(ArPlaneAlignment::Vertical, {corner.x, middle.y, middle.z}, 270, {size.z, size.y});
    }
}

void DetectedPlanes::Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees,
                         const glm::vec2& size) {
  const float tilt = alignment == ArPlaneAlignment::Vertical ? 90 : 0;  // turns the normal from up to the heading
  const Vector2 half = size / 2.0f;
  _surfaces.push_back({Guid::New(),
                       alignment,
                       {centre, FromEuler({tilt, headingDegrees, 0})},
                       {half, {half.x, -half.y}, -half, {-half.x, half.y}}});
}

void DetectedPlanes::SetVehicleFloor(const std::optional<glm::vec3>& middle) {
  constexpr float SIDE = 1.8f;  // metres
  std::erase_if(_surfaces, [&](const ArPlane& surface) { return surface.Id == _bed; });
  if (!middle) return;
  Add(ArPlaneAlignment::HorizontalUp, *middle, 0, {SIDE, SIDE});
  _surfaces.back().Id = _bed;
}

void DetectedPlanes::RemoveHiddenHits(std::vector<ArHit>& hits) const {
  const auto top = std::ranges::find_if(hits, [&](const ArHit& hit) {
    return hit.TrackedId == _bed || std::ranges::find(_opaque, hit.TrackedId) != _opaque.end();
  });
  if (top != hits.end()) hits.erase(top + 1, hits.end());
}

std::vector<ArPlane> DetectedPlanes::Near(const glm::vec3& phone) const {
  std::vector<ArPlane> near;
  for (const ArPlane& surface : _surfaces) {
    const Vector3 inside = glm::inverse(surface.Centre.Rotation) * (phone - surface.Centre.Position);
    const Vector2 beside = glm::max(glm::abs(Vector2(inside.x, inside.z)) - Extent(surface), Vector2(0));
    if (inside.y > 0 && glm::length(Vector3(beside, inside.y)) < REACH) near.push_back(surface);
  }
  return near;
}

std::vector<ArPlane> DetectedPlanes::GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground) {
  std::vector<ArPlane> patches;
  for (int east = PatchAt(phone.x - reachMetres); east <= PatchAt(phone.x + reachMetres); ++east)
    for (int north = PatchAt(phone.z - reachMetres); north <= PatchAt(phone.z + reachMetres); ++north) {
      const Vector3 middle(MiddleOf(east), 0, MiddleOf(north));
      if (glm::distance(Vector2(middle.x, middle.z), Vector2(phone.x, phone.z)) > reachMetres) continue;
      if (!_unevenMetres) FindPatch({east, north});
      const auto patch = _patches.find({east, north});
      if (patch == _patches.end() || patch->second.FoundAt > CurrentClock().FrameSeconds()) continue;
      const auto rise = [&](const Vector3& way) {
        const Vector3 from = middle - way, to = middle + way;
        return static_cast<float>(ground.HeightAt(to.x, to.z) - ground.HeightAt(from.x, from.z)) / PATCH;
      };
      const Vector3 normal = glm::normalize(Vector3(-rise(RIGHT), 1, -rise(FORWARD)));
      const float half = PATCH / 2 / normal.y;  // so that they meet, seen from above
      patches.push_back({patch->second.Id,
                         ArPlaneAlignment::HorizontalUp,
                         {middle + UP * patch->second.TooHigh, Quaternion(UP, normal)},
                         {{half, half}, {half, -half}, {-half, -half}, {-half, half}}});
    }
  return patches;
}

void DetectedPlanes::FindPatch(const std::pair<int, int>& place) {
  constexpr double LATE = 1;  // seconds
  if (_patches.contains(place)) return;
  const float most = _unevenMetres.value_or(0);
  _patches[place] = {Guid::New(), std::uniform_real_distribution(-most, most)(_random),
                     _unevenMetres ? CurrentClock().FrameSeconds() + LATE : 0};
}

void DetectedPlanes::ScanFrom(const TruePose& phone) {
  constexpr float IN_SIGHT = 0.87f;                     // cosine of 30 degrees
  if (!_unevenMetres || phone.Position.y <= 0) return;  // out of a trench he does not see the street
  const Vector3 &eye = phone.Position, ahead = phone.Rotation() * FORWARD;
  FindPatch({PatchAt(eye.x), PatchAt(eye.z)});
  for (int east = PatchAt(eye.x - REACH); east <= PatchAt(eye.x + REACH); ++east)
    for (int north = PatchAt(eye.z - REACH); north <= PatchAt(eye.z + REACH); ++north) {
      const Vector3 way = Vector3(MiddleOf(east), 0, MiddleOf(north)) - eye;
      if (glm::dot(glm::normalize(way), ahead) > IN_SIGHT) FindPatch({east, north});
    }
}

std::optional<ArHit> CastRayAt(const ArPlane& plane, const glm::vec3& origin, const glm::vec3& unitDirection) {
  const Vector3 normal = plane.Centre.Rotation * UP;
  const float approach = -glm::dot(unitDirection, normal), height = glm::dot(origin - plane.Centre.Position, normal);
  if (!(approach > 0) || height < 0) return std::nullopt;  // nor without a direction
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
