#include "ShownHeights.h"

#include "GpsUtils.h"

namespace plom {
namespace {

using Heights = std::vector<std::optional<double>>;

bool IsMissingOrZero(std::optional<double> metres) {
  constexpr double TOLERANCE = 1e-9;
  return std::abs(metres.value_or(0)) < TOLERANCE;
}

// Returns the vertex's own height or else the record's altitude. Returns nullopt if both are missing.
// - A vertex height of 0 counts as missing if AltitudeMode is Absolute, or if the record has an altitude.
// - Objects that are clamped to the ground always get the record's altitude, or 0 without a valid one.
std::optional<double> RecordedVertexHeight(const PlacemarkDataViewModel& record, const PointGeometry& vertex) {
  const bool isClampedToGround = record.AltitudeMode == AltitudeMode::ClampToGround;
  if (isClampedToGround || !IsMissingOrZero(ValidHeight(record.Altitude)))
    return record.GetAltitudeOrDefault(vertex.Altitude);
  const std::optional<double> vertexHeight = ValidHeight(vertex.Altitude);
  return record.AltitudeMode == AltitudeMode::Absolute && IsMissingOrZero(vertexHeight) ? std::nullopt : vertexHeight;
}

// Interpolates each missing height between the nearest vertices with a height. At the ends, copies the nearest height.
// If all heights are missing, sets them to 0.
void InterpolateMissingHeights(Heights& heights, const std::vector<PointGeometry>& vertices) {
  std::vector<double> distancesAlongLine(vertices.size());  // metres to each vertex
  for (std::size_t i = 1; i < vertices.size(); ++i)
    distancesAlongLine[i] =
        distancesAlongLine[i - 1] + GpsUtils::GetDistance(vertices[i - 1].Latitude, vertices[i - 1].Longitude,
                                                          vertices[i].Latitude, vertices[i].Longitude);
  std::optional<std::size_t> previousVertexWithHeight, nextVertexWithHeight;
  for (std::size_t i = 0; i < heights.size(); ++i) {
    if (heights[i]) {
      previousVertexWithHeight = i;
      continue;
    }
    if (!nextVertexWithHeight || *nextVertexWithHeight < i) {
      nextVertexWithHeight = i;
      while (*nextVertexWithHeight < heights.size() && !heights[*nextVertexWithHeight]) ++*nextVertexWithHeight;
    }
    const std::size_t endVertex = *nextVertexWithHeight < heights.size() ? *nextVertexWithHeight
                                                                         : previousVertexWithHeight.value_or(i),
                      startVertex = previousVertexWithHeight.value_or(endVertex);
    const double sectionLength = distancesAlongLine[endVertex] - distancesAlongLine[startVertex];
    const double ratioAlongSection =
        sectionLength > 0 ? (distancesAlongLine[i] - distancesAlongLine[startVertex]) / sectionLength : 0;
    heights[i] = std::lerp(heights[startVertex].value_or(0), heights[endVertex].value_or(0), ratioAlongSection);
  }
}

std::vector<double> VertexHeightsOf(const PlacemarkDataViewModel& record, const std::vector<PointGeometry>& vertices,
                                    bool isRing) {
  Heights heights;
  for (const PointGeometry& vertex : vertices) heights.push_back(RecordedVertexHeight(record, vertex));
  const std::size_t vertexCount = heights.size();
  if (!std::ranges::all_of(heights, [](const auto& height) { return height.has_value(); })) {
    std::vector<PointGeometry> interpolatedVertices = vertices;
    // Interpolates over three copies of a closed ring, because each vertex of the middle copy has neighbours on both
    // sides.
    if (isRing)
      for (std::size_t i = 0; i < 2 * vertexCount; ++i) {
        heights.push_back(heights[i]);
        interpolatedVertices.push_back(interpolatedVertices[i]);
      }
    InterpolateMissingHeights(heights, interpolatedVertices);
  }
  std::vector<double> shownHeights;
  for (std::size_t i = 0; i < vertexCount; ++i)
    shownHeights.push_back(*heights[heights.size() > vertexCount ? vertexCount + i : i]);
  return shownHeights;
}

bool IgnoresRecordAltitude(const PlacemarkDataViewModel& record) {
  const auto* pointData = dynamic_cast<const PointDataViewModel*>(record.ObjectTypeData.get());
  const PointSubtype pointSubtype = pointData ? pointData->PointSubtype() : PointSubtype::Object;
  return record.ObjectType == ObjectType::Unknown || pointSubtype == PointSubtype::Unknown ||
         pointSubtype == PointSubtype::Custom;
}

}  // namespace

std::optional<double> ValidHeight(std::optional<double> recordedHeight) {
  constexpr double MAX_VALID_HEIGHT = 9000, NO_HEIGHT_PLACEHOLDER = -999;
  const bool isRealHeight = recordedHeight && std::abs(*recordedHeight) < MAX_VALID_HEIGHT &&
                            *recordedHeight != NO_HEIGHT_PLACEHOLDER;  // false for NaN
  return isRealHeight ? recordedHeight : std::nullopt;
}

double PlacemarkDataViewModel::GetAltitudeOrDefault(std::optional<double> pointAltitude) const {
  const std::optional<double> pointHeight = ValidHeight(pointAltitude);
  const bool usesPointHeight = AltitudeMode != plom::AltitudeMode::ClampToGround && !IsMissingOrZero(pointHeight);
  return usesPointHeight ? *pointHeight : ValidHeight(Altitude).value_or(0);
}

double ShownHeight(const PlacemarkDataViewModel& record, const PointGeometry& point) {
  return IgnoresRecordAltitude(record) ? ValidHeight(point.Altitude).value_or(0)
                                       : record.GetAltitudeOrDefault(point.Altitude);
}

std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const LineGeometry& line) {
  return VertexHeightsOf(record, line.Points, false);
}
std::vector<double> ShownHeights(const PlacemarkDataViewModel& record, const PolygonGeometry& area) {
  return VertexHeightsOf(record, area.Points, true);
}

}  // namespace plom
