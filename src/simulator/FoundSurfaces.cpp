#include "FoundSurfaces.h"

#include "Placement.h"
#include "SiteGround.h"

namespace plom {
namespace {

constexpr float REACH = 5;  // metres

Vector2 Extent(const ArPlane& plane) { return plane.Boundary.front(); }

}  // namespace

FoundSurfaces::FoundSurfaces(const Scenario& scenario) {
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

void FoundSurfaces::Add(ArPlaneAlignment alignment, const glm::vec3& centre, float headingDegrees,
                        const glm::vec2& size) {
  const float tilt = alignment == ArPlaneAlignment::Vertical ? 90 : 0;  // turns the normal from up to the heading
  const Vector2 half = size / 2.0f;
  _surfaces.push_back({Guid::New(),
                       alignment,
                       {centre, FromEuler({tilt, headingDegrees, 0})},
                       {half, {half.x, -half.y}, -half, {-half.x, half.y}}});
}

void FoundSurfaces::PlaceBed(const std::optional<glm::vec3>& middle) {
  constexpr float SIDE = 1.8f;  // metres
  std::erase_if(_surfaces, [&](const ArPlane& surface) { return surface.Id == _bed; });
  if (!middle) return;
  Add(ArPlaneAlignment::HorizontalUp, *middle, 0, {SIDE, SIDE});
  _surfaces.back().Id = _bed;
}

void FoundSurfaces::HideBelow(std::vector<ArHit>& hits) const {
  const auto top = std::ranges::find_if(hits, [&](const ArHit& hit) {
    return hit.TrackedId == _bed || std::ranges::find(_opaque, hit.TrackedId) != _opaque.end();
  });
  if (top != hits.end()) hits.erase(top + 1, hits.end());
}

std::vector<ArPlane> FoundSurfaces::Near(const glm::vec3& phone) const {
  std::vector<ArPlane> near;
  for (const ArPlane& surface : _surfaces) {
    const Vector3 inside = glm::inverse(surface.Centre.Rotation) * (phone - surface.Centre.Position);
    const Vector2 beside = glm::max(glm::abs(Vector2(inside.x, inside.z)) - Extent(surface), Vector2(0));
    if (inside.y > 0 && glm::length(Vector3(beside, inside.y)) < REACH) near.push_back(surface);
  }
  return near;
}

std::vector<ArPlane> FoundSurfaces::GroundNear(const glm::vec3& phone, float reachMetres, const SiteGround& ground) {
  constexpr float SIDE = 2, FIRST_EDGE = 0.3f;  // metres; on whole ones people would stand on two patches
  const auto place = [](float metres) { return static_cast<int>(std::floor((metres - FIRST_EDGE) / SIDE)); };
  const auto middleOf = [](int place) { return (static_cast<float>(place) + 0.5f) * SIDE + FIRST_EDGE; };
  std::vector<ArPlane> patches;
  for (int east = place(phone.x - reachMetres); east <= place(phone.x + reachMetres); ++east)
    for (int north = place(phone.z - reachMetres); north <= place(phone.z + reachMetres); ++north) {
      const Vector3 middle(middleOf(east), 0, middleOf(north));
      if (glm::distance(Vector2(middle.x, middle.z), Vector2(phone.x, phone.z)) > reachMetres) continue;
      const auto rise = [&](const Vector3& way) {
        const Vector3 from = middle - way, to = middle + way;
        return static_cast<float>(ground.HeightAt(to.x, to.z) - ground.HeightAt(from.x, from.z)) / SIDE;
      };
      const Vector3 normal = glm::normalize(Vector3(-rise(RIGHT), 1, -rise(FORWARD)));
      const float half = SIDE / 2 / normal.y;  // so that they meet, seen from above
      const auto [known, isNew] = _patches.emplace(std::pair(east, north), Guid());
      if (isNew) known->second = Guid::New();
      patches.push_back({known->second,
                         ArPlaneAlignment::HorizontalUp,
                         {middle, Quaternion(UP, normal)},
                         {{half, half}, {half, -half}, {-half, -half}, {-half, half}}});
    }
  return patches;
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
