#include "CustomRayCast.h"

#include <cmath>

namespace plom::CustomRayCast {

int GetIndexOfSection(float cellSize, float offset) {
  constexpr float TOLERANCE = 0.0001f;  // in cells of the grid, for rounding errors
  if (offset <= cellSize) return 1;
  const double offsetInCells = offset / cellSize;
  const int wholeCells = static_cast<int>(offsetInCells);
  return offsetInCells - wholeCells >= double(TOLERANCE) ? wholeCells + 1 : wholeCells;
}

float GetHeightAtPoint(const Vector3& point, const Vector3& northWestCorner, const std::vector<float>& heights,
                       float rectSideSize, int initialGridSize) {
  const float cellSize = rectSideSize / static_cast<float>(initialGridSize - 1);
  const float eastOffset = std::abs(point.x - northWestCorner.x), southOffset = std::abs(point.z - northWestCorner.z);
  const int column = GetIndexOfSection(cellSize, eastOffset), row = GetIndexOfSection(cellSize, southOffset);
  const float eastFraction = eastOffset / cellSize - static_cast<float>(column - 1),
              southFraction = southOffset / cellSize - static_cast<float>(row - 1);
  const auto heightAt = [&](int rowIndex, int columnIndex) {
    return heights.at(static_cast<std::size_t>(rowIndex) * static_cast<std::size_t>(initialGridSize) +
                      static_cast<std::size_t>(columnIndex));
  };
  const float northEdgeHeight = std::lerp(heightAt(row - 1, column - 1), heightAt(row - 1, column), eastFraction);
  return std::lerp(northEdgeHeight, std::lerp(heightAt(row, column - 1), heightAt(row, column), eastFraction),
                   southFraction);
}

std::optional<Vector3> FindGround(const Ray& ray, float maximumMetres,
                                  const std::function<std::optional<float>(const Vector3&)>& heightAboveGround) {
  constexpr float RAY_STEP = 0.5f, TOLERANCE = 0.0005f;  // metres
  const auto isAboveGround = [&](float distance) { return heightAboveGround(ray.PointAt(distance)).value_or(0) > 0; };
  const auto isBelowGround = [&](float distance) { return heightAboveGround(ray.PointAt(distance)).value_or(1) <= 0; };
  float startDistance = 0;
  for (float endDistance = RAY_STEP; startDistance < maximumMetres;
       startDistance = endDistance, endDistance += RAY_STEP) {
    if (!isAboveGround(startDistance) || !isBelowGround(endDistance)) continue;
    while (endDistance - startDistance > TOLERANCE) {
      const float middleDistance = (startDistance + endDistance) / 2;
      (isAboveGround(middleDistance) ? startDistance : endDistance) = middleDistance;
    }
    const Vector3 hitPoint = ray.PointAt(endDistance);
    return endDistance > maximumMetres ? std::nullopt : std::optional(hitPoint - UP * *heightAboveGround(hitPoint));
  }
  return {};
}

}  // namespace plom::CustomRayCast
