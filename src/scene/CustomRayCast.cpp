#include "CustomRayCast.h"

#include <cmath>

namespace plom::CustomRayCast {

int GetIndexOfSection(float cellSize, float offset) {
  constexpr float PAST_THE_LINE = 0.0001f;
  if (offset <= cellSize) return 1;
  const double cells = offset / cellSize;
  const int whole = static_cast<int>(cells);
  return cells - whole >= double(PAST_THE_LINE) ? whole + 1 : whole;
}

float GetHeightAtPoint(const Vector3& point, const Vector3& start, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize) {
  const float cell = rectSideSize / static_cast<float>(initialGridSize - 1);
  const float east = std::abs(point.x - start.x), south = std::abs(point.z - start.z);
  const int column = GetIndexOfSection(cell, east), row = GetIndexOfSection(cell, south);
  const float alongColumn = east / cell - static_cast<float>(column - 1),
              alongRow = south / cell - static_cast<float>(row - 1);
  const auto value = [&](int rowIndex, int columnIndex) {
    return heights.at(static_cast<std::size_t>(rowIndex) * static_cast<std::size_t>(initialGridSize) +
                      static_cast<std::size_t>(columnIndex));
  };
  const float north = std::lerp(value(row - 1, column - 1), value(row - 1, column), alongColumn);
  return std::lerp(north, std::lerp(value(row, column - 1), value(row, column), alongColumn), alongRow);
}

std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround) {
  constexpr float STEP = 0.5f, EXACT = 0.0005f;  // metres
  const auto isAbove = [&](float distance) { return heightAboveGround(ray.At(distance)).value_or(0) > 0; };
  const auto isBelow = [&](float distance) { return heightAboveGround(ray.At(distance)).value_or(1) <= 0; };
  float above = 0;
  for (float below = STEP; above < maximumMetres; above = below, below += STEP) {
    if (!isAbove(above) || !isBelow(below)) continue;
    while (below - above > EXACT) {
      const float middle = (above + below) / 2;
      (isAbove(middle) ? above : below) = middle;
    }
    const Vector3 hit = ray.At(below);
    return below > maximumMetres ? std::nullopt : std::optional(hit - UP * *heightAboveGround(hit));
  }
  return {};
}

}  // namespace plom::CustomRayCast
