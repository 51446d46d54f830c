#include "OutlineCrossings.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "GeoBoundingBox.h"

namespace plom {
namespace {

using Ring = std::vector<Vector3>;

using Plan = glm::dvec2;  // seen from above

Plan PlanOf(const Vector3& place) { return {place.x, place.z}; }
double Cross(const Plan& a, const Plan& b) { return a.x * b.y - a.y * b.x; }

// As the way to a hole and the one back: rounding must not make them cross.
bool AreAlongEachOther(const Plan& a, const Plan& b) {
  constexpr double SMALLEST_ANGLE = 0.001;  // radians
  return std::abs(Cross(a, b)) <= SMALLEST_ANGLE * glm::length(a) * glm::length(b);
}

// A place where two sides meet. They are named by the corner where they begin.
struct Meeting {
  std::size_t First, Second;
  float AlongFirst, AlongSecond;  // 0 to 1
};

bool IsCorner(double along) { return along == 0 || along == 1; }

std::optional<Meeting> FindMeeting(const Ring& ring, std::size_t first, std::size_t second) {
  const Plan a = PlanOf(ring[first]), way = PlanOf(ring[(first + 1) % ring.size()]) - a;
  const Plan b = PlanOf(ring[second]), otherWay = PlanOf(ring[(second + 1) % ring.size()]) - b;
  if (AreAlongEachOther(way, otherWay)) return {};
  const double turn = Cross(way, otherWay);
  const double along = Cross(b - a, otherWay) / turn, otherAlong = Cross(b - a, way) / turn;
  const bool isOnBoth = along >= 0 && along <= 1 && otherAlong >= 0 && otherAlong <= 1;
  if (!isOnBoth || (IsCorner(along) && IsCorner(otherAlong))) return {};  // a corner that both have
  return Meeting{first, second, static_cast<float>(along), static_cast<float>(otherAlong)};
}

// None when there are too many to cut at.
std::optional<std::vector<Meeting>> FindMeetings(const Ring& ring) {
  constexpr std::size_t MOST = 1000;
  const auto range = [&](std::size_t side) { return std::minmax({ring[side].x, ring[(side + 1) % ring.size()].x}); };
  std::vector<std::size_t> sides(ring.size());
  std::iota(sides.begin(), sides.end(), 0);
  std::ranges::sort(sides, {}, [&](std::size_t side) { return range(side).first; });
  std::vector<Meeting> meetings;
  for (std::size_t i = 0; i < sides.size(); ++i)
    for (std::size_t j = i + 1; j < sides.size() && range(sides[j]).first < range(sides[i]).second; ++j) {
      if (const auto meeting = FindMeeting(ring, sides[i], sides[j])) meetings.push_back(*meeting);
      if (meetings.size() > MOST) return {};
    }
  return meetings;
}

// With a corner on both sides wherever two meet.
Ring WithCorners(const Ring& ring, const std::vector<Meeting>& meetings) {
  struct Corner {
    std::size_t Side;
    float Along;
    Vector3 Place;
  };
  const auto placeOn = [&](std::size_t side, float along) {
    return glm::mix(ring[side], ring[(side + 1) % ring.size()], along);
  };
  std::vector<Corner> corners;
  for (std::size_t side = 0; side < ring.size(); ++side) corners.push_back({side, 0, ring[side]});
  for (const auto& [first, second, alongFirst, alongSecond] : meetings) {
    const Vector3 place = IsCorner(alongSecond) ? placeOn(second, alongSecond) : placeOn(first, alongFirst);
    if (!IsCorner(alongFirst)) corners.push_back({first, alongFirst, place});
    if (!IsCorner(alongSecond)) corners.push_back({second, alongSecond, place});
  }
  std::ranges::stable_sort(corners, {}, [](const Corner& one) { return std::pair(one.Side, one.Along); });
  Ring result;
  for (const Corner& corner : corners)
    if (result.empty() || result.back() != corner.Place) result.push_back(corner.Place);
  return result;
}

// Whether one way through a corner that both share leads from the other's left to its right.
bool CrossAt(const Ring& ring, std::size_t first, std::size_t second) {
  const auto way = [&](std::size_t from, std::size_t steps) {
    return PlanOf(ring[(from + steps) % ring.size()]) - PlanOf(ring[from]);
  };
  const Plan on = way(first, 1), back = way(first, ring.size() - 1);
  const std::array others{way(second, 1), way(second, ring.size() - 1)};
  for (const Plan& other : others)
    if ((AreAlongEachOther(on, other) && glm::dot(on, other) > 0) ||
        (AreAlongEachOther(back, other) && glm::dot(back, other) > 0))
      return false;
  const auto isLeft = [&](const Plan& other) {
    const bool isLeftOfOn = Cross(on, other) > 0, isLeftOfBack = Cross(other, back) > 0;
    return Cross(on, back) > 0 ? isLeftOfOn && isLeftOfBack : isLeftOfOn || isLeftOfBack;
  };
  return isLeft(others[0]) != isLeft(others[1]);
}

// Where the ring crosses itself, each way goes on along the other one: so no ring crosses any more.
std::vector<Ring> Separate(const Ring& corners) {
  std::vector<std::size_t> next(corners.size()), order(corners.size());
  std::iota(order.begin(), order.end(), 0);
  for (const std::size_t i : order) next[i] = (i + 1) % corners.size();
  const auto place = [&](std::size_t i) { return std::pair(corners[i].x, corners[i].z); };
  std::ranges::stable_sort(order, {}, place);
  for (std::size_t i = 0; i < order.size(); ++i)
    for (std::size_t j = i + 1; j < order.size() && place(order[j]) == place(order[i]); ++j)
      if (CrossAt(corners, order[i], order[j])) std::swap(next[order[i]], next[order[j]]);

  std::vector<Ring> rings;
  std::vector<bool> isPassed(corners.size());
  for (std::size_t start = 0; start < corners.size(); ++start) {
    Ring ring;
    for (std::size_t i = start; !isPassed[i]; i = next[i]) {
      isPassed[i] = true;
      ring.push_back(corners[i]);
    }
    if (ring.size() > 2) rings.push_back(std::move(ring));
  }
  return rings;
}

double SizeOf(const Ring& ring) {
  double sum = 0;
  for (std::size_t i = 0; i < ring.size(); ++i) sum += Cross(PlanOf(ring[i]), PlanOf(ring[(i + 1) % ring.size()]));
  return std::abs(sum);
}

// What lies within another one is filled with that.
std::vector<Ring> OutermostOf(std::vector<Ring> rings) {
  std::ranges::stable_sort(rings, std::greater(), SizeOf);
  std::vector<Ring> outermost;
  std::vector<std::vector<Vector2d>> plans;
  for (Ring& ring : rings) {
    const Plan onSide = (PlanOf(ring[0]) + PlanOf(ring[1])) / 2.0;
    if (std::ranges::any_of(plans, [&](const auto& plan) { return IsPointInPolygon(plan, {onSide.x, onSide.y}); }))
      continue;
    for (plans.emplace_back(); const Vector3& corner : ring) plans.back().push_back({corner.x, corner.z});
    outermost.push_back(std::move(ring));
  }
  return outermost;
}

}  // namespace

std::vector<std::vector<Vector3>> CutAtCrossings(const std::vector<Vector3>& ring) {
  const auto meetings = FindMeetings(ring);
  if (!meetings) return {};
  const Ring corners = WithCorners(ring, *meetings);
  std::vector<Ring> rings = Separate(corners);
  if (rings.size() == 1 && rings.front() == corners) return {ring};
  return OutermostOf(std::move(rings));
}

}  // namespace plom
