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

}  // namespace plom::CustomRayCast
