// Polylines made denser, and meshes made of them. Positions in metres of the caller's frame, +y up.
#pragma once

#include <utility>
#include <vector>

#include "Mesh.h"

namespace plom::ProceduralMeshUtils {

using Polyline = std::vector<Vector3>;
// Two positions for each node of a band, the left one first, as seen looking along it.
using NodePairs = std::vector<Vector3>;

// Places to both sides of a point, width away each. With the up axis and a way north: east, then west.
std::pair<Vector3, Vector3> PointsToLineVertices(const Vector3& distanceVector, const Vector3& startPoint, float width,
                                                 const Vector3& rotateAxis);

// A band seen from above, or from below when inverted is false.
MeshData ProcessLineMesh(const NodePairs& vertices, bool invertTriangles);
NodePairs GetVerticesAlongContourLine(const NodePairs& line);  // once around the band

Polyline WithoutDuplicates(Polyline polyline);       // neighbours at the same place count once
inline constexpr float SIMPLIFY_TOLERANCE = 0.002f;  // metres that nobody sees; most ground is smooth for a long way
// Leaves out what lies within the tolerance of the way between the points that stay.
Polyline SimplifyPolyline(const Polyline& polyline, float tolerance);
// Adds points so that neighbours are at most an interval apart; a stretch of whole intervals names its end twice.
Polyline DetailLineVertices(const Polyline& polyline, float interval);
Polyline DetailLineVertices(const Polyline& polyline, int segmentsCount);
// Points an interval apart along the way, from its start on.
Polyline DetailLineVerticesIgnoreOriginal(const Polyline& polyline, float interval);

MeshData Quad(const Vector3& a, const Vector3& b, const Vector3& c, const Vector3& d);
MeshData Triangle(const Vector3& a, const Vector3& b, const Vector3& c);
Vector3 GetLinePointsShift(const Vector3& start, const Vector3& end, float width);
MeshData ScaledRotatedTranslatedMesh(MeshData mesh, const Vector3& scale, const Quaternion& rotate,
                                     const Vector3& translate);

// Of length 1; zero stays zero.
Vector3 DirectionOf(const Vector3& vector);

}  // namespace plom::ProceduralMeshUtils
