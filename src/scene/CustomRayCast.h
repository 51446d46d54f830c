// Interpolates heights in a square grid, and finds where a ray hits the ground. Row 0 of a grid is in the north, column
// 0 in the west.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "Rays.h"

namespace plom::CustomRayCast {

// Interpolates between the four values round the point, which must be inside the grid. The first value of the grid is
// at the position "start". Each side is rectSideSize metres long and has initialGridSize values.
float GetHeightAtPoint(const Vector3& point, const Vector3& start, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize);

// Returns the number of the cell, counted from 1, that contains this offset from the first edge of the grid. An offset
// that is less than 0.0001 cells behind a border still belongs to the cell before the border.
int GetIndexOfSection(float cellSize, float offset);

// Returns the first point where the ray hits the ground from above, or nullopt if there is none within maximumMetres.
// heightAboveGround must return a point's height above the ground in metres, or nullopt where there is no ground.
std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround);

}  // namespace plom::CustomRayCast
