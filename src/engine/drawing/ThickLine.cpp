#include "ThickLine.h"

namespace plom {
namespace {

constexpr float MINIMUM_LENGTH = 1e-6f;  // metres; shorter segments have no direction
constexpr float MAXIMUM_MITRE = 3;       // half widths; sharper bends are not mitred

Vector3 NormalizedOr(const Vector3& vector, const Vector3& fallback) {
  const float length = glm::length(vector);
  return length > MINIMUM_LENGTH * MINIMUM_LENGTH ? vector / length : fallback;
}

// Returns the line's points without successive duplicates. A closed line ends with a copy of its first point.
std::vector<Vector3> DistinctPoints(const ThickLine& line) {
  std::vector<Vector3> points;
  const auto addDistinct = [&](const Vector3& point) {
    if (points.empty() || glm::distance(points.back(), point) > MINIMUM_LENGTH) points.push_back(point);
  };
  for (const Vector3& point : line.Points) addDistinct(point);
  if (line.IsClosed && points.size() > 2) addDistinct(points.front());
  return points;
}

}  // namespace

MeshData ThickLine::Build() const {
  MeshData data;
  const std::vector<Vector3> points = DistinctPoints(*this);
  if (points.size() < 2) return data;
  const std::size_t segmentCount = points.size() - 1;
  const bool hasClosingSegment = IsClosed && points.front() == points.back();
  float lineLength = 0;
  for (std::size_t i = 0; i < segmentCount; ++i) lineLength += glm::distance(points[i], points[i + 1]);

  const auto normalAt = [&](std::size_t i) { return FacesCamera ? CameraOrNormal - points[i] : CameraOrNormal; };
  const auto sidewaysDirectionOf = [&](std::size_t segment, std::size_t pointIndex) {
    return NormalizedOr(glm::cross(points[segment + 1] - points[segment], normalAt(pointIndex)), RIGHT);
  };
  // Returns the vector from the common point of two segments to the corner of the strip beside this point, in half
  // widths.
  const auto mitredCorner = [&](std::size_t segment, std::size_t neighbour, std::size_t pointIndex) {
    const Vector3 sidewaysDirection = sidewaysDirectionOf(segment, pointIndex);
    const Vector3 bisector =
        NormalizedOr(sidewaysDirection + sidewaysDirectionOf(neighbour, pointIndex), sidewaysDirection);
    const float halfBendCosine = glm::dot(bisector, sidewaysDirection);
    return halfBendCosine * MAXIMUM_MITRE >= 1 ? bisector / halfBendCosine : sidewaysDirection;
  };

  float distanceAlongLine = 0;
  const float textureLength = IsTextureTiled ? std::max(StartWidth, MINIMUM_LENGTH) : lineLength;
  const auto addVerticesAt = [&](std::size_t pointIndex, const Vector3& cornerInHalfWidths,
                                 const Vector3& segmentDirection) {
    const float ratioAlongLine = distanceAlongLine / lineLength;
    const Vector3 cornerOffset = cornerInHalfWidths * glm::mix(StartWidth, EndWidth, ratioAlongLine) / 2.0f;
    const Vector3 normal = NormalizedOr(normalAt(pointIndex), UP);
    for (const float side : {0.0f, 1.0f}) {
      const Vector3 vertexOffset = cornerOffset * (side * 2 - 1);
      data.Positions.push_back(points[pointIndex] + vertexOffset);
      data.Normals.push_back(normal);
      // A mitre moves the vertex along the line. The texture coordinate moves with the vertex, so that the texture is
      // not distorted.
      data.Uv0.emplace_back((distanceAlongLine + glm::dot(vertexOffset, segmentDirection)) / textureLength, side, 0, 0);
      data.Colours.push_back(Mix(StartColour, EndColour, ratioAlongLine));
    }
  };
  for (std::size_t i = 0; i < segmentCount; ++i) {
    const std::size_t previousSegment = i > 0 ? i - 1 : hasClosingSegment ? segmentCount - 1 : i;
    const std::size_t nextSegment = i + 1 < segmentCount ? i + 1 : hasClosingSegment ? 0 : i;
    const auto firstVertex = static_cast<std::uint32_t>(data.Positions.size());
    const Vector3 segmentDirection = glm::normalize(points[i + 1] - points[i]);
    addVerticesAt(i, mitredCorner(i, previousSegment, i), segmentDirection);
    distanceAlongLine += glm::distance(points[i], points[i + 1]);
    addVerticesAt(i + 1, mitredCorner(i, nextSegment, i + 1), segmentDirection);
    for (const std::uint32_t index : {0u, 1u, 3u, 0u, 3u, 2u}) data.Indices().push_back(firstVertex + index);
  }
  return data;
}

}  // namespace plom
