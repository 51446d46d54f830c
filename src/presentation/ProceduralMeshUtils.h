// Adds points to polylines, simplifies them, and creates meshes from them. Positions are in metres, +y is up.
#pragma once

#include <utility>
#include <vector>

#include "Mesh.h"

namespace plom::ProceduralMeshUtils {

using Polyline = std::vector<Vector3>;
// Two positions for each node of a strip: its left edge, then its right edge, seen along the strip.
using NodePairs = std::vector<Vector3>;

// Returns the positions on both edges of a strip that runs along distanceVector. Each is at the distance width from
// startPoint. If the strip runs north and the axis is UP, the first position is on the eastern edge.
std::pair<Vector3, Vector3> PointsToLineVertices(const Vector3& distanceVector, const Vector3& startPoint, float width,
                                                 const Vector3& rotateAxis);

// Returns the mesh of a strip. It is visible from above if invertTriangles is true, otherwise from below.
MeshData ProcessLineMesh(const NodePairs& vertices, bool invertTriangles);
NodePairs GetVerticesAlongContourLine(const NodePairs& line);  // the outline of the strip

Polyline WithoutDuplicatePoints(Polyline polyline);  // removes consecutive duplicates
inline constexpr float SIMPLIFY_TOLERANCE = 0.002f;  // metres; too small to be visible
// Removes points whose distance from the simplified line is at most the tolerance, in metres.
Polyline SimplifyPolyline(const Polyline& polyline, float tolerance);
// Adds points so that neighbours are at most interval metres apart. If the length of a segment is a multiple of
// interval, its end may appear twice.
Polyline DetailLineVertices(const Polyline& polyline, float interval);
// Divides each segment into segmentsCount parts. Vertices of the polyline may appear several times.
Polyline DetailLineVertices(const Polyline& polyline, int segmentsCount);
// Returns new points every interval metres along the polyline, the first one at its start.
Polyline DetailLineVerticesIgnoreOriginal(const Polyline& polyline, float interval);

MeshData Quad(const Vector3& a, const Vector3& b, const Vector3& c, const Vector3& d);
MeshData Triangle(const Vector3& a, const Vector3& b, const Vector3& c);
// Returns a vector of the length width that is perpendicular to the segment, in a plane with the segment and (0, 0, 0).
Vector3 GetLinePointsShift(const Vector3& start, const Vector3& end, float width);
MeshData ScaledRotatedTranslatedMesh(MeshData mesh, const Vector3& scale, const Quaternion& rotate,
                                     const Vector3& translate);

// Returns the vector with the length 1. Zero stays zero.
Vector3 DirectionOf(const Vector3& vector);

}  // namespace plom::ProceduralMeshUtils
