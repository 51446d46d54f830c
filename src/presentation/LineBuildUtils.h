// Flat ribbons along polylines: one rectangle for each stretch, neither mitred nor joined.
#pragma once

#include <vector>

#include "Placement.h"

namespace plom::LineBuildUtils {

using Points = std::vector<Vector3>;

// Two triangles for each stretch, six positions without sharing. Texture coordinates run across the ribbon and once
// along the whole line, whose length in metres is returned too.
Points CreateLineVertices(const Points& points, const Vector3& rotateAxis, float width);
std::vector<std::uint32_t> CreateLineTriangles(std::size_t numberOfPoints, std::uint32_t startingFrom = 0);
std::vector<Vector2> CreateLineUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength);

// The same with four shared corners for each stretch; for a prism twelve texture coordinates.
Points CreateLineMeshVertices(const Points& points, const Vector3& rotateAxis, float width);
std::vector<std::uint32_t> CreateLineMeshTriangles(std::size_t numberOfPoints);
std::vector<Vector2> CreateLineMeshUvs(std::size_t meshVerticesLength, const Points& points, float& totalLength);
std::vector<Vector2> CreateLineMeshUvsForPrizm(std::size_t meshVerticesLength, const Points& points,
                                               float& totalLength);

}  // namespace plom::LineBuildUtils
