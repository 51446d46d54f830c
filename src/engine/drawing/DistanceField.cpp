/*
 * Turns an outline of straight edges into an image of signed distances. The first pass finds each
 * pixel's distance to the nearest edge, up to the spread. The second pass follows each pixel row
 * from left to right and counts how the outline winds around the pixels, which tells inside from
 * outside. The distances stay squared until then, so that the first pass needs no square roots.
 */
#include "DistanceField.h"

#include <algorithm>
#include <cmath>

namespace plom {
namespace {

float SquaredDistance(const Vector2& point, const OutlineEdge& edge) {
  const Vector2 edgeVector = edge.To - edge.From, toPoint = point - edge.From;
  const float squaredLength = glm::dot(edgeVector, edgeVector);
  // Clamping makes the nearest point one of the ends when the perpendicular misses the edge. An
  // edge of length 0 is treated as a point, which avoids a division by 0.
  const float ratioAlongEdge =
      squaredLength > 0 ? std::clamp(glm::dot(toPoint, edgeVector) / squaredLength, 0.0f, 1.0f) : 0;
  const Vector2 distanceVector = toPoint - edgeVector * ratioAlongEdge;
  return glm::dot(distanceVector, distanceVector);
}

// A point where the outline crosses the middle line of a row.
struct Crossing {
  float X;
  int WindingChange;  // 1 if the outline goes upwards at this point, -1 if it goes downwards
};

std::vector<std::vector<Crossing>> FindCrossings(const std::vector<OutlineEdge>& edges, int height) {
  std::vector<std::vector<Crossing>> crossingsByRow(static_cast<std::size_t>(height));
  for (const OutlineEdge& edge : edges) {
    const bool isRising = edge.To.y > edge.From.y;
    const Vector2& lowerEnd = isRising ? edge.From : edge.To;
    const Vector2& upperEnd = isRising ? edge.To : edge.From;
    // A row counts if its middle is at or above the lower end and below the upper end. Where two
    // edges meet at y = 2.5, row 2 thus belongs to the upper edge only and is not counted twice.
    // Horizontal edges match no row, so the division below never has a divisor of 0.
    const int firstRow = std::max(0, static_cast<int>(std::ceil(lowerEnd.y - 0.5f)));
    for (int row = firstRow; row < height && static_cast<float>(row) + 0.5f < upperEnd.y; ++row) {
      const float ratioAlongEdge = (static_cast<float>(row) + 0.5f - lowerEnd.y) / (upperEnd.y - lowerEnd.y);
      crossingsByRow[static_cast<std::size_t>(row)].push_back(
          {glm::mix(lowerEnd.x, upperEnd.x, ratioAlongEdge), isRising ? 1 : -1});
    }
  }
  for (auto& crossings : crossingsByRow)
    std::sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) { return a.X < b.X; });
  return crossingsByRow;
}

}  // namespace

std::vector<std::uint8_t> MakeDistanceField(const std::vector<OutlineEdge>& edges, int width, int height, int spread) {
  const auto maximumDistance = static_cast<float>(spread);
  std::vector<float> squaredDistances(static_cast<std::size_t>(width) * static_cast<std::size_t>(height),
                                      maximumDistance * maximumDistance);
  for (const OutlineEdge& edge : edges) {  // visits only the pixels near the edge; others keep the maximum distance
    const Vector2 minimum = glm::min(edge.From, edge.To) - maximumDistance,
                  maximum = glm::max(edge.From, edge.To) + maximumDistance;
    // An edge far outside the image gives an empty range: a maximum x of -3 leads to left = 0 and
    // right = -3.
    const int left = std::max(0, static_cast<int>(minimum.x)), right = std::min(width - 1, static_cast<int>(maximum.x));
    const int bottom = std::max(0, static_cast<int>(minimum.y)),
              top = std::min(height - 1, static_cast<int>(maximum.y));
    for (int y = bottom; y <= top; ++y)
      for (int x = left; x <= right; ++x) {
        float& squaredDistance = squaredDistances[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) +
                                                  static_cast<std::size_t>(x)];
        squaredDistance = std::min(squaredDistance,
                                   SquaredDistance({static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f}, edge));
      }
  }

  std::vector<std::uint8_t> distanceField(squaredDistances.size());
  const auto crossingsByRow = FindCrossings(edges, height);
  std::size_t pixelIndex = 0;
  for (const auto& crossings : crossingsByRow) {
    std::size_t nextCrossingIndex = 0;
    int windingNumber = 0;
    for (int x = 0; x < width; ++x, ++pixelIndex) {
      // The crossings are sorted by x, so one pass over the row is enough. A winding number other
      // than 0 means inside; overlapping shapes of the same direction therefore stay filled, while
      // a hole must run the opposite way.
      for (; nextCrossingIndex < crossings.size() && crossings[nextCrossingIndex].X <= static_cast<float>(x) + 0.5f;
           ++nextCrossingIndex)
        windingNumber += crossings[nextCrossingIndex].WindingChange;
      const float signedDistance = std::sqrt(squaredDistances[pixelIndex]) * (windingNumber != 0 ? 1.0f : -1.0f);
      // With a spread of 8, a pixel 4 inside gives 127.5 + 0.5 * 127.5 = 191, and one 4 outside
      // gives 64. The spread must be above 0, as it is the divisor.
      distanceField[pixelIndex] = static_cast<std::uint8_t>(
          std::clamp(std::lround(127.5f + signedDistance / maximumDistance * 127.5f), 0l, 255l));
    }
  }
  return distanceField;
}

}  // namespace plom
