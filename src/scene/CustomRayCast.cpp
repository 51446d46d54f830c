#include "CustomRayCast.h"

#include <cmath>

namespace plom::CustomRayCast {

int GetIndexOfSection(float cellSize, float offset) {
  constexpr float TOLERANCE = 0.0001f;  // in cells of the grid, for rounding errors
  if (offset <= cellSize) return 1;
  const double cells = offset / cellSize;
  const int wholeCells = static_cast<int>(cells);
  return cells - wholeCells >= double(TOLERANCE) ? wholeCells + 1 : wholeCells;
}

float GetHeightAtPoint(const Vector3& point, const Vector3& start, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize) {
  const float cellSize = rectSideSize / static_cast<float>(initialGridSize - 1);
  const float east = std::abs(point.x - start.x), south = std::abs(point.z - start.z);
  const int column = GetIndexOfSection(cellSize, east), row = GetIndexOfSection(cellSize, south);
  const float eastFraction = east / cellSize - static_cast<float>(column - 1),
              southFraction = south / cellSize - static_cast<float>(row - 1);
  const auto gridHeight = [&](int rowIndex, int columnIndex) {
    return heights.at(static_cast<std::size_t>(rowIndex) * static_cast<std::size_t>(initialGridSize) +
                      static_cast<std::size_t>(columnIndex));
  };
  const float northHeight = std::lerp(gridHeight(row - 1, column - 1), gridHeight(row - 1, column), eastFraction);
  return std::lerp(northHeight, std::lerp(gridHeight(row, column - 1), gridHeight(row, column), eastFraction),
                   southFraction);
}

std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround) {
  constexpr float STEP = 0.5f, TOLERANCE = 0.0005f;  // metres
  const auto isAbove = [&](float distance) { return heightAboveGround(ray.At(distance)).value_or(0) > 0; };
  const auto isBelow = [&](float distance) { return heightAboveGround(ray.At(distance)).value_or(1) <= 0; };
  float start = 0;
  for (float end = STEP; start < maximumMetres; start = end, end += STEP) {
    if (!isAbove(start) || !isBelow(end)) continue;
    while (end - start > TOLERANCE) {
      const float middle = (start + end) / 2;
      (isAbove(middle) ? start : end) = middle;
    }
    const Vector3 hit = ray.At(end);
    return end > maximumMetres ? std::nullopt : std::optional(hit - UP * *heightAboveGround(hit));
  }
  return {};
}

}  // namespace plom::CustomRayCast
