/*
 * Turns a polyline into the vertices, triangle indices and texture coordinates of a ribbon. The
 * functions for one kind of mesh are tied together by the order of their corners: the nth texture
 * coordinate belongs to the nth vertex, and the indices rely on that order too. A change of order
 * in one function must be repeated in its partners.
 */
#include "LineBuildUtils.h"

#include <numeric>

#include "ProceduralMeshUtils.h"

namespace plom::LineBuildUtils {
namespace {

using ProceduralMeshUtils::PointsToLineVertices;

// Describes the texture coordinate of a rectangle's corner: 0 or 1 across the ribbon, and whether the corner is at the
// end of the segment.
struct Corner {
  float RatioAcrossRibbon;
  bool IsAtSegmentEnd;
};

// Walks along the line twice: first for its whole length, then to write one coordinate for each
// corner of each segment, up to uvCount. With segments of 3 m and 1 m, y runs from 0 to 0.75 on
// the first and from 0.75 to 1 on the second.
std::vector<Vector2> CreateUvs(std::size_t uvCount, const Points& points, const std::vector<Corner>& corners,
                               float& totalLength) {
  totalLength = 0;
  for (std::size_t i = 0; i + 1 < points.size(); ++i) totalLength += glm::distance(points[i], points[i + 1]);
  std::vector<Vector2> uvs(uvCount);
  float startDistance = 0;
  for (std::size_t i = 0, writtenCount = 0; i + 1 < points.size(); ++i) {
    const float endDistance = startDistance + glm::distance(points[i], points[i + 1]);
    for (const Corner& corner : corners)
      if (writtenCount < uvCount)
        uvs[writtenCount++] = {corner.RatioAcrossRibbon,
                               (corner.IsAtSegmentEnd ? endDistance : startDistance) / totalLength};
    startDistance = endDistance;
  }
  return uvs;
}

}  // namespace

Points CreateLineVertices(const Points& points, const Vector3& rotateAxis, float width) {
  Points vertices;
  if (points.size() > 1) vertices.reserve(6 * (points.size() - 1));
  for (std::size_t i = 0; i + 1 < points.size(); ++i) {
    const Vector3 segment = points[i + 1] - points[i];
    const auto [firstStartCorner, secondStartCorner] = PointsToLineVertices(segment, points[i], width, rotateAxis);
    const auto [firstEndCorner, secondEndCorner] = PointsToLineVertices(segment, points[i + 1], width, rotateAxis);
    vertices.insert(vertices.end(), {firstStartCorner, secondStartCorner, firstEndCorner, firstEndCorner,
                                     secondStartCorner, secondEndCorner});
  }
  return vertices;
}

// No vertex is shared, so the indices just count up: 3 points and a start of 12 give 12 to 23.
// Without the test, the unsigned subtraction would wrap at zero points.
std::vector<std::uint32_t> CreateLineTriangles(std::size_t numberOfPoints, std::uint32_t startingFrom) {
  std::vector<std::uint32_t> indices(numberOfPoints > 1 ? 6 * (numberOfPoints - 1) : 0);
  std::iota(indices.begin(), indices.end(), startingFrom);
  return indices;
}

std::vector<Vector2> CreateLineUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength) {
  return CreateUvs(meshVerticesLength, points, {{0, false}, {1, false}, {0, true}, {0, true}, {1, false}, {1, true}},
                   totalLength);
}

Points CreateLineMeshVertices(const Points& points, const Vector3& rotateAxis, float width) {
  Points vertices;
  for (std::size_t i = 1; i < points.size(); ++i) {
    const Vector3 &previous = points[i - 1], &current = points[i];
    // The second call gets the reversed direction, so that the four corners go round the
    // rectangle, as the values 0, 1, 1, 0 in CreateLineMeshUvs expect.
    for (const auto& [a, b] : {PointsToLineVertices(previous - current, current, width, rotateAxis),
                               PointsToLineVertices(current - previous, previous, width, rotateAxis)})
      vertices.insert(vertices.end(), {a, b});
  }
  return vertices;
}

std::vector<std::uint32_t> CreateLineMeshTriangles(std::size_t numberOfPoints) {
  std::vector<std::uint32_t> indices;
  // The sum on the left avoids an unsigned subtraction that would wrap at zero points. With 3
  // points, n is 0 and 4.
  for (std::uint32_t n = 0; n + 4 < 4 * numberOfPoints; n += 4)
    indices.insert(indices.end(), {n, n + 1, n + 2, n, n + 2, n + 3});
  return indices;
}

std::vector<Vector2> CreateLineMeshUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength) {
  return CreateUvs(meshVerticesLength, points, {{0, true}, {1, true}, {1, false}, {0, false}}, totalLength);
}

// The second of the three sides lists its corners along the line first, the other two across it
// first. The prism's vertices must come in this order.
std::vector<Vector2> CreateLineMeshUvsForPrizm(std::size_t meshVerticesLength, const Points& points,
                                               float& totalLength) {
  return CreateUvs(meshVerticesLength, points,
                   {{0, true},
                    {1, true},
                    {1, false},
                    {0, false},
                    {0, true},
                    {0, false},
                    {1, false},
                    {1, true},
                    {0, true},
                    {1, true},
                    {1, false},
                    {0, false}},
                   totalLength);
}

}  // namespace plom::LineBuildUtils
