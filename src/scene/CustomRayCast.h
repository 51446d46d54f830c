// Heights between the values of a square grid: row 0 in the north, column 0 in the west.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "Rays.h"

namespace plom::CustomRayCast {

// start: where value 0 stands; the point lies within the side's length east and south of it.
float GetHeightAtPoint(const Vector3& point, const Vector3& start, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize);

// The number, from 1, of the cell that holds the offset. What is a ten-thousandth of a cell past a line counts as
// before it.
int GetIndexOfSection(float cellSize, float offset);

// Where the ray first comes down to the ground, told the height of its points above that; none past its end.
std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround);

}  // namespace plom::CustomRayCast
