// Interpolates heights in a square grid, and finds where a ray hits the ground. Row 0 of a grid is in the north, column
// 0 in the west.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "Rays.h"

namespace plom::CustomRayCast {

// Returns the height at a point inside the grid, interpolated between the four values round it. The first value of the
// grid is at northWestCorner. Each side of the grid is rectSideSize metres long and has initialGridSize values.
float GetHeightAtPoint(const Vector3& point, const Vector3& northWestCorner, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize);

// Returns which cell of the grid, counted from 1, is at this distance from the grid's west or north edge. Allows for
// rounding errors: a point less than 0.0001 cells beyond a border still belongs to the cell before the border.
int GetIndexOfSection(float cellSize, float offset);

// Returns the first point where the ray hits the ground from above, or nullopt if there is none within maximumMetres.
// heightAboveGround must return a point's height above the ground in metres, or nullopt where there is no ground.
std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround);

}  // namespace plom::CustomRayCast
