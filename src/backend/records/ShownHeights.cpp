#include "ShownHeights.h"

#include "GpsUtils.h"

namespace plom {
namespace {

using Heights = std::vector<std::optional<double>>;

bool IsAlmostZero(std::optional<double> metres) {
  constexpr double TOLERANCE = 1e-9;
  return std::abs(metres.value_or(0)) < TOLERANCE;
}

// Returns a vertex' height from the record, or nullopt. Above the ellipsoid, exactly 0 means that it was not measured.
std::optional<double> RecordedHeight(const PlacemarkDataViewModel& record, const PointGeometry& vertex) {
  const bool isOnGround = record.AltitudeMode == AltitudeMode::ClampToGround;
  if (isOnGround || !IsAlmostZero(ValidHeight(record.Altitude))) return record.GetAltitudeOrDefault(vertex.Altitude);
  const std::optional<double> own = ValidHeight(vertex.Altitude);
  return record.AltitudeMode == AltitudeMode::Absolute && IsAlmostZero(own) ? std::nullopt : own;
}

// Interpolates missing heights between the nearest vertices that have one.
void FillGaps(Heights& heights, const std::vector<PointGeometry>& vertices) {
  std::vector<double> distances(vertices.size());  // metres along the line to each vertex
  for (std::size_t i = 1; i < vertices.size(); ++i)
    distances[i] = distances[i - 1] + GpsUtils::GetDistance(vertices[i - 1].Latitude, vertices[i - 1].Longitude,
                                                            vertices[i].Latitude, vertices[i].Longitude);
  std::optional<std::size_t> previous, after;
  for (std::size_t i = 0; i < heights.size(); ++i) {
    if (heights[i]) {
      previous = i;
      continue;
    }
    if (!after || *after < i) {
      after = i;
      while (*after < heights.size() && !heights[*after]) ++*after;
    }
    const std::size_t end = *after < heights.size() ? *after : previous.value_or(i), start = previous.value_or(end);
    const double length = distances[end] - distances[start];
    const double fraction = length > 0 ? (distances[i] - distances[start]) / length : 0;
    heights[i] = std::lerp(heights[start].value_or(0), heights[end].value_or(0), fraction);
  }
}

std::vector<double> HeightsOf(const PlacemarkDataViewModel& record, const std::vector<PointGeometry>& vertices,
                              bool isRing) {
  Heights heights;
  for (const PointGeometry& vertex : vertices) heights.push_back(RecordedHeight(record, vertex));
  const std::size_t count = heights.size();
  if (!std::ranges::all_of(heights, [](const auto& height) { return height.has_value(); })) {
    std::vector<PointGeometry> path = vertices;
    // A closed ring is stored three times in a row: in the middle copy, each vertex has neighbours on both sides.
    if (isRing)
      for (std::size_t i = 0; i < 2 * count; ++i) {
        heights.push_back(heights[i]);
        path.push_back(path[i]);
      }
    FillGaps(heights, path);
  }
  std::vector<double> shown;
  for (std::size_t i = 0; i < count; ++i) shown.push_back(*heights[heights.size() > count ? count + i : i]);
  return shown;
}

bool UsesOnlyOwnHeight(const PlacemarkDataViewModel& record) {
  const auto* point = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
  const PointSubtype subtype = point ? point->PointSubtype() : PointSubtype::Object;
  return record.ObjectType == ObjectType::Unknown || subtype == PointSubtype::Unknown ||
         subtype == PointSubtype::Custom;
}

}  // namespace

std::optional<double> ValidHeight(std::optional<double> recorded) {
  constexpr double MAX_HEIGHT = 9000, PLACEHOLDER = -999;
  const bool isHeight = recorded && std::abs(*recorded) < MAX_HEIGHT && *recorded != PLACEHOLDER;  // false for NaN
  return isHeight ? recorded : std::nullopt;
}

double PlacemarkDataViewModel::GetAltitudeOrDefault(std::optional<double> value) const {
  const std::optional<double> own = ValidHeight(value);
  const bool useOwn = AltitudeMode != plom::AltitudeMode::ClampToGround && !IsAlmostZero(own);
  return useOwn ? *own : ValidHeight(Altitude).value_or(0);
}

double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point) {
  return UsesOnlyOwnHeight(record) ? ValidHeight(point.Altitude).value_or(0)
                                   : record.GetAltitudeOrDefault(point.Altitude);
}

std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line) {
  return HeightsOf(record, line.Points, false);
}
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area) {
  return HeightsOf(record, area.Points, true);
}

}  // namespace plom
