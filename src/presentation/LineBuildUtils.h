// Creates flat ribbons along polylines. Each segment is a separate rectangle, so the ribbon has gaps at sharp bends.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom::LineBuildUtils {

using Points = std::vector<Vector3>;

// Functions for meshes with six vertices for each segment, three for each of its two triangles. The texture coordinate
// x runs from 0 to 1 across the ribbon, and y from 0 to 1 along the whole line. totalLength is set to the line's length
// in metres.
Points CreateLineVertices(const Points& points, const Vector3& rotateAxis, float width);
std::vector<std::uint32_t> CreateLineTriangles(std::size_t numberOfPoints, std::uint32_t startingFrom = 0);
std::vector<Vector2> CreateLineUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength);

// Functions for meshes with four vertices for each segment. A prism has three sides, so it needs twelve for each
// segment.
Points CreateLineMeshVertices(const Points& points, const Vector3& rotateAxis, float width);
std::vector<std::uint32_t> CreateLineMeshTriangles(std::size_t numberOfPoints);
std::vector<Vector2> CreateLineMeshUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength);
std::vector<Vector2> CreateLineMeshUvsForPrizm(std::size_t meshVerticesLength, const Points& points,
                                               float& totalLength);

}  // namespace plom::LineBuildUtils
