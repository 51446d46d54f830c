#include "ThickLine.h"

namespace plom {
namespace {

constexpr float MINIMUM_LENGTH = 1e-6f;  // metres; shorter segments have no direction
constexpr float MAXIMUM_MITRE = 3;       // half widths; sharper bends are not mitred

Vector3 NormalizedOr(const Vector3& vector, const Vector3& fallback) {
  const float length = glm::length(vector);
  return length > MINIMUM_LENGTH * MINIMUM_LENGTH ? vector / length : fallback;
}

// Returns the points without those that repeat the previous one. A closed line ends with its first point.
std::vector<Vector3> DistinctPoints(const ThickLine& line) {
  std::vector<Vector3> points;
  const auto add = [&](const Vector3& point) {
    if (points.empty() || glm::distance(points.back(), point) > MINIMUM_LENGTH) points.push_back(point);
  };
  for (const Vector3& point : line.Points) add(point);
  if (line.IsClosed && points.size() > 2) add(points.front());
  return points;
}

}  // namespace

MeshData ThickLine::Build() const {
  MeshData data;
  const std::vector<Vector3> points = DistinctPoints(*this);
  if (points.size() < 2) return data;
  const std::size_t segmentCount = points.size() - 1;
  const bool isLoop = IsClosed && points.front() == points.back();
  float lineLength = 0;
  for (std::size_t i = 0; i < segmentCount; ++i) lineLength += glm::distance(points[i], points[i + 1]);

  const auto normalAt = [&](std::size_t i) { return FacesCamera ? CameraOrNormal - points[i] : CameraOrNormal; };
  const auto sidewaysDirectionOf = [&](std::size_t segment, std::size_t at) {
    return NormalizedOr(glm::cross(points[segment + 1] - points[segment], normalAt(at)), RIGHT);
  };
  // Returns the vector from the common point of two segments to the corner of the strip's upper edge, in half widths.
  const auto edgeOffset = [&](std::size_t segment, std::size_t neighbour, std::size_t at) {
    const Vector3 sideways = sidewaysDirectionOf(segment, at);
    const Vector3 bisector = NormalizedOr(sideways + sidewaysDirectionOf(neighbour, at), sideways);
    const float ratio = glm::dot(bisector, sideways);
    return ratio * MAXIMUM_MITRE >= 1 ? bisector / ratio : sideways;
  };

  float distanceAlong = 0;
  const float textureLength = IsTiled ? std::max(StartWidth, MINIMUM_LENGTH) : lineLength;
  const auto addPoint = [&](std::size_t at, const Vector3& edge, const Vector3& direction) {
    const float ratio = distanceAlong / lineLength;
    const Vector3 halfWidth = edge * glm::mix(StartWidth, EndWidth, ratio) / 2.0f;
    const Vector3 normal = NormalizedOr(normalAt(at), UP);
    for (const float side : {0.0f, 1.0f}) {
      const Vector3 offset = halfWidth * (side * 2 - 1);
      data.Positions.push_back(points[at] + offset);
      data.Normals.push_back(normal);
      // The corner may be moved along the line by the mitre. Adding that distance keeps the texture undistorted.
      data.Uv0.emplace_back((distanceAlong + glm::dot(offset, direction)) / textureLength, side, 0, 0);
      data.Colours.push_back(Mix(StartColour, EndColour, ratio));
    }
  };
  for (std::size_t i = 0; i < segmentCount; ++i) {
    const std::size_t before = i > 0 ? i - 1 : isLoop ? segmentCount - 1 : i;
    const std::size_t after = i + 1 < segmentCount ? i + 1 : isLoop ? 0 : i;
    const auto firstVertex = static_cast<std::uint32_t>(data.Positions.size());
    const Vector3 direction = glm::normalize(points[i + 1] - points[i]);
    addPoint(i, edgeOffset(i, before, i), direction);
    distanceAlong += glm::distance(points[i], points[i + 1]);
    addPoint(i + 1, edgeOffset(i, after, i + 1), direction);
    for (const std::uint32_t index : {0u, 1u, 3u, 0u, 3u, 2u}) data.Indices().push_back(firstVertex + index);
  }
  return data;
}

}  // namespace plom
