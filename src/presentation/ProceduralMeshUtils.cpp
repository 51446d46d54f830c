/*
 * Turns lines into points at regular distances and into simple meshes. The functions keep no state
 * and return new values, so their results can be chained: a line can be cleaned and simplified,
 * then divided, and its nodes widened into pairs of edge positions that become a strip or its
 * outline. Strips depend on the order of these pairs, and most of the direction arithmetic relies
 * on DirectionOf() to turn lengths near zero into a zero vector.
 */
#include "ProceduralMeshUtils.h"

namespace plom::ProceduralMeshUtils {

// Vectors of up to 0.00001 m also become zero, which avoids a division by zero. Callers then get
// no offset instead of NaN.
Vector3 DirectionOf(const Vector3& vector) {
  const float length = glm::length(vector);
  return length > 1e-5f ? vector / length : Vector3(0);
}

std::pair<Vector3, Vector3> PointsToLineVertices(const Vector3& distanceVector, const Vector3& startPoint, float width,
                                                 const Vector3& rotateAxis) {
  // The axis becomes Euler angles, (0, 1, 0) for example (0, -90, 0), so it should be a coordinate
  // axis. The offset goes to both sides, so a width of 0.5 puts the edges 1 m apart.
  const Vector3 offset = DirectionOf(FromEuler(rotateAxis * -90.0f) * distanceVector) * width;
  return {startPoint - offset, startPoint + offset};
}

MeshData ProcessLineMesh(const NodePairs& vertices, bool invertTriangles) {
  MeshData mesh;
  mesh.Positions = vertices;
  auto& indices = mesh.Indices();
  // Each step joins two neighbouring pairs by two triangles: 6 positions give 4 triangles. Fewer
  // than 4 positions give none, and adding to n avoids an unsigned underflow for short lists.
  for (std::uint32_t n = 0; n + 3 < vertices.size(); n += 2) {
    if (invertTriangles)
      indices.insert(indices.end(), {n, n + 2, n + 1, n + 1, n + 2, n + 3});
    else
      indices.insert(indices.end(), {n, n + 1, n + 2, n + 2, n + 1, n + 3});
  }
  mesh.RecalculateNormals();
  return mesh;
}

// Goes along the first edge and back along the second: 6 positions come out in the order 0, 2, 4,
// 5, 3, 1. The first point is not repeated at the end.
NodePairs GetVerticesAlongContourLine(const NodePairs& line) {
  NodePairs outline;
  for (std::size_t i = 0; i + 1 < line.size(); i += 2) outline.push_back(line[i]);
  for (std::size_t i = line.size() / 2; i-- > 0;) outline.push_back(line[2 * i + 1]);
  return outline;
}

// Compares neighbours only, so a closed line keeps its last point.
Polyline WithoutDuplicatePoints(Polyline polyline) {
  polyline.erase(std::unique(polyline.begin(), polyline.end(), NearlyEqual), polyline.end());
  return polyline;
}

// Uses the Douglas–Peucker method with a stack instead of recursion. If a point is too far from
// the segment, the segment is split there and its first half is checked first, so points are added
// in their original order.
Polyline SimplifyPolyline(const Polyline& polyline, float tolerance) {
  if (polyline.size() < 3) return polyline;
  Polyline simplifiedLine{polyline.front()};
  std::vector<std::size_t> segmentEnds{polyline.size() - 1};  // a stack of the ends of segments that must be checked
  for (std::size_t startIndex = 0; !segmentEnds.empty();) {
    const std::size_t endIndex = segmentEnds.back();
    const Vector3 segment = polyline[endIndex] - polyline[startIndex];
    const float squaredLength = glm::dot(segment, segment);
    std::size_t farthestIndex = startIndex;
    // Starting at the tolerance leaves farthestIndex at startIndex if no point is farther away.
    float maxDistance = tolerance;
    for (std::size_t i = startIndex + 1; i < endIndex; ++i) {
      const Vector3 offset = polyline[i] - polyline[startIndex];
      // In a closed line, both ends can coincide. The ratio 0 then measures the distance from that
      // point.
      const float ratioAlongSegment =
          squaredLength > 0 ? std::clamp(glm::dot(offset, segment) / squaredLength, 0.0f, 1.0f) : 0;
      if (const float distanceFromSegment = glm::length(offset - segment * ratioAlongSegment);
          distanceFromSegment > maxDistance) {
        farthestIndex = i;
        maxDistance = distanceFromSegment;
      }
    }
    if (farthestIndex != startIndex) {
      segmentEnds.push_back(farthestIndex);
      continue;
    }
    simplifiedLine.push_back(polyline[endIndex]);
    startIndex = endIndex;
    segmentEnds.pop_back();
  }
  return simplifiedLine;
}

Polyline DetailLineVertices(const Polyline& polyline, float interval) {
  Polyline detailedLine;
  for (std::size_t i = 0; i + 1 < polyline.size(); ++i) {
    const Vector3 &from = polyline[i], &to = polyline[i + 1];
    detailedLine.push_back(from);
    const float segmentLength = glm::distance(from, to);
    if (segmentLength <= interval) continue;
    // For a length of 1 and an interval of 0.4, this adds points at 0.4 and 0.8. The limit of 1
    // stops rounding from placing a point beyond the end.
    const int addedPointCount = static_cast<int>(std::floor(segmentLength / interval));
    for (int j = 1; j <= addedPointCount; ++j)
      detailedLine.push_back(glm::mix(from, to, std::min(interval / segmentLength * static_cast<float>(j), 1.0f)));
  }
  if (polyline.size() > 1) detailedLine.push_back(polyline.back());
  return detailedLine;
}

// An int selects this overload, a float the one above. A segment without length gives the interval
// 0, but is skipped there before the division.
Polyline DetailLineVertices(const Polyline& polyline, int segmentsCount) {
  Polyline detailedLine;
  for (std::size_t i = 0; i + 1 < polyline.size(); ++i) {
    const float interval = glm::distance(polyline[i], polyline[i + 1]) / static_cast<float>(segmentsCount);
    const Polyline detailedSegment = DetailLineVertices(Polyline{polyline[i], polyline[i + 1]}, interval);
    detailedLine.insert(detailedLine.end(), detailedSegment.begin(), detailedSegment.end());
  }
  return detailedLine;
}

Polyline DetailLineVerticesIgnoreOriginal(const Polyline& polyline, float interval) {
  Polyline spacedPoints;
  float distanceSinceLastPoint = interval;  // distance since the last spaced point; the first one is due at once
  for (std::size_t i = 0; i + 1 < polyline.size(); ++i) {
    const Vector3 &from = polyline[i], &to = polyline[i + 1];
    const float segmentLength = glm::distance(from, to);
    // Carries the distance over corners. With the interval 1 and vertices at 0, 1.5 and 3 on a
    // straight line, the points are 0, 1 and 2. The end is not added, because a point due exactly
    // there is left to the next segment.
    if (segmentLength < interval - distanceSinceLastPoint) {
      distanceSinceLastPoint += segmentLength;
      continue;
    }
    const Vector3 firstPointOnSegment = from + DirectionOf(to - from) * (interval - distanceSinceLastPoint);
    spacedPoints.push_back(firstPointOnSegment);
    const float remainingLength = glm::distance(firstPointOnSegment, to);
    if (remainingLength > interval) {
      const int addedPointCount = static_cast<int>(std::floor(remainingLength / interval));
      for (int j = 1; j <= addedPointCount; ++j)
        spacedPoints.push_back(glm::mix(firstPointOnSegment, to, interval / remainingLength * static_cast<float>(j)));
    }
    distanceSinceLastPoint = glm::distance(spacedPoints.back(), to);
  }
  return spacedPoints;
}

// The corners must follow one another round the edge, since both triangles share the diagonal from
// a to c. The reverse order turns the visible side round.
MeshData Quad(const Vector3& a, const Vector3& b, const Vector3& c, const Vector3& d) {
  MeshData mesh;
  mesh.Positions = {a, b, c, d};
  mesh.Uv0 = {{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}};
  mesh.Indices() = {0, 1, 2, 0, 2, 3};
  mesh.RecalculateNormals();
  return mesh;
}

MeshData Triangle(const Vector3& a, const Vector3& b, const Vector3& c) {
  MeshData mesh;
  mesh.Positions = {a, b, c};
  mesh.Uv0 = {{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}};
  mesh.Indices() = {0, 1, 2};
  mesh.RecalculateNormals();
  return mesh;
}

// The shift points to the side of the segment where (0, 0, 0) lies: from (1, 0, 0) to (1, 1, 0),
// it is (-width, 0, 0). It is zero if the segment's line passes through the origin.
Vector3 GetLinePointsShift(const Vector3& start, const Vector3& end, float width) {
  return DirectionOf(glm::cross(glm::cross(start, end), end - start)) * width;
}

MeshData ScaledRotatedTranslatedMesh(MeshData mesh, const Vector3& scale, const Quaternion& rotate,
                                     const Vector3& translate) {
  // Scales first, so that the scale applies along the mesh's own axes, and moves last, so that the
  // rotation does not turn the translation.
  for (Vector3& position : mesh.Positions) position = rotate * (scale * position) + translate;
  for (Vector3& normal : mesh.Normals) normal = rotate * normal;
  return mesh;
}

}  // namespace plom::ProceduralMeshUtils
