#include "ShownHeights.h"

#include "GpsUtils.h"

namespace plom {
namespace {

using Heights = std::vector<std::optional<double>>;

bool IsNextToZero(std::optional<double> metres) {
  constexpr double NO_ALTITUDE = 1e-9;
  return std::abs(metres.value_or(0)) < NO_ALTITUDE;
}

// Nothing lies exactly on the ellipsoid: there 0 says that nobody has measured.
std::optional<double> HeightOnRecord(const PlacemarkDataViewModel& record, const PointGeometry& corner) {
  const bool isOnGround = record.AltitudeMode == AltitudeMode::ClampToGround;
  if (isOnGround || !IsNextToZero(ValidHeight(record.Altitude))) return record.GetAltitudeOrDefault(corner.Altitude);
  const std::optional<double> own = ValidHeight(corner.Altitude);
  return record.AltitudeMode == AltitudeMode::Absolute && IsNextToZero(own) ? std::nullopt : own;
}

// The corners that have none lie on the straight way between those that have.
void FillGaps(Heights& heights, const std::vector<PointGeometry>& corners) {
  std::vector<double> way(corners.size());  // metres along the corners
  for (std::size_t i = 1; i < corners.size(); ++i)
    way[i] = way[i - 1] + GpsUtils::GetDistance(corners[i - 1].Latitude, corners[i - 1].Longitude, corners[i].Latitude,
                                                corners[i].Longitude);
  std::optional<std::size_t> before, after;
  for (std::size_t i = 0; i < heights.size(); ++i) {
    if (heights[i]) {
      before = i;
      continue;
    }
    if (!after || *after < i) {
      after = i;
      while (*after < heights.size() && !heights[*after]) ++*after;
    }
    const std::size_t next = *after < heights.size() ? *after : before.value_or(i), last = before.value_or(next);
    const double length = way[next] - way[last];
    const double share = length > 0 ? (way[i] - way[last]) / length : 0;
    heights[i] = std::lerp(heights[last].value_or(0), heights[next].value_or(0), share);
  }
}

std::vector<double> HeightsOf(const PlacemarkDataViewModel& record, const std::vector<PointGeometry>& corners,
                              bool isRing) {
  Heights heights;
  for (const PointGeometry& corner : corners) heights.push_back(HeightOnRecord(record, corner));
  const std::size_t count = heights.size();
  if (!std::ranges::all_of(heights, [](const auto& height) { return height.has_value(); })) {
    std::vector<PointGeometry> way = corners;
    if (isRing)  // a corner has neighbours on both sides in the second of three rounds
      for (std::size_t i = 0; i < 2 * count; ++i) {
        heights.push_back(heights[i]);
        way.push_back(way[i]);
      }
    FillGaps(heights, way);
  }
  std::vector<double> shown;
  for (std::size_t i = 0; i < count; ++i) shown.push_back(*heights[heights.size() > count ? count + i : i]);
  return shown;
}

bool HasOnlyItsOwnHeight(const PlacemarkDataViewModel& record) {
  const auto* point = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
  const PointSubtype subtype = point ? point->PointSubtype() : PointSubtype::Object;
  return record.ObjectType == ObjectType::Unknown || subtype == PointSubtype::Unknown ||
         subtype == PointSubtype::Custom;
}

}  // namespace

std::optional<double> ValidHeight(std::optional<double> recorded) {
  constexpr double HIGHEST = 9000, UNKNOWN = -999;
  const bool isHeight = recorded && std::abs(*recorded) < HIGHEST && *recorded != UNKNOWN;  // NaN is none
  return isHeight ? recorded : std::nullopt;
}

double PlacemarkDataViewModel::GetAltitudeOrDefault(std::optional<double> value) const {
  const std::optional<double> own = ValidHeight(value);
  const bool useOwn = AltitudeMode != plom::AltitudeMode::ClampToGround && !IsNextToZero(own);
  return useOwn ? *own : ValidHeight(Altitude).value_or(0);
}

double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point) {
  return HasOnlyItsOwnHeight(record) ? ValidHeight(point.Altitude).value_or(0)
                                     : record.GetAltitudeOrDefault(point.Altitude);
}

std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line) {
  return HeightsOf(record, line.Points, false);
}
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area) {
  return HeightsOf(record, area.Points, true);
}

}  // namespace plom
