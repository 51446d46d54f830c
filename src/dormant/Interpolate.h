// Interpolates between values, and calculates the indices of a cell's corners in a grid that is stored row by row.
#pragma once

namespace plom {

namespace Interpolate {

inline float Interpolate1D(float p, float q, float factor) { return p + (q - p) * factor; }

// Bilinear interpolation. The factor x leads from p to q and from r to s, the factor y from the first pair to the
// second.
inline float Interpolate2D(float p, float q, float r, float s, float x, float y) {
  return Interpolate1D(Interpolate1D(p, q, x), Interpolate1D(r, s, x), y);
}

}  // namespace Interpolate

namespace GridCells {

struct Plane {
  int TopLeft = 0, TopRight = 0, BottomLeft = 0, BottomRight = 0;
  bool operator==(const Plane&) const = default;
};

inline float GetValue(float start, int index, float cellSize) { return start + static_cast<float>(index) * cellSize; }

// Returns the indices of a cell's corners in the list of values. gridSize is the number of values in a row. The first
// column and the first row have the number 1.
inline Plane GetPlane(int gridSize, int column, int row) {
  const int topRight = column + gridSize * (row - 1);
  return {topRight - 1, topRight, topRight + gridSize - 1, topRight + gridSize};
}

}  // namespace GridCells

}  // namespace plom
