#include "DistanceField.h"

#include <algorithm>
#include <cmath>

namespace plom {
namespace {

float SquaredDistance(const Vector2& point, const OutlineEdge& edge) {
  const Vector2 along = edge.To - edge.From, toPoint = point - edge.From;
  const float squaredLength = glm::dot(along, along);
  const float ratio = squaredLength > 0 ? std::clamp(glm::dot(toPoint, along) / squaredLength, 0.0f, 1.0f) : 0;
  const Vector2 offset = toPoint - along * ratio;
  return glm::dot(offset, offset);
}

// A point where the outline crosses the middle line of a row.
struct Crossing {
  float X;
  int Winding;  // 1 if the outline goes upwards at this point, -1 if it goes downwards
};

std::vector<std::vector<Crossing>> FindCrossings(const std::vector<OutlineEdge>& edges, int height) {
  std::vector<std::vector<Crossing>> rows(static_cast<std::size_t>(height));
  for (const OutlineEdge& edge : edges) {
    const bool isRising = edge.To.y > edge.From.y;
    const Vector2& low = isRising ? edge.From : edge.To;
    const Vector2& high = isRising ? edge.To : edge.From;
    const int first = std::max(0, static_cast<int>(std::ceil(low.y - 0.5f)));
    for (int row = first; row < height && static_cast<float>(row) + 0.5f < high.y; ++row) {
      const float ratio = (static_cast<float>(row) + 0.5f - low.y) / (high.y - low.y);
      rows[static_cast<std::size_t>(row)].push_back({glm::mix(low.x, high.x, ratio), isRising ? 1 : -1});
    }
  }
  for (auto& row : rows)
    std::sort(row.begin(), row.end(), [](const Crossing& a, const Crossing& b) { return a.X < b.X; });
  return rows;
}

}  // namespace

std::vector<std::uint8_t> MakeDistanceField(const std::vector<OutlineEdge>& edges, int width, int height, int spread) {
  const auto maximumDistance = static_cast<float>(spread);
  std::vector<float> squaredDistances(static_cast<std::size_t>(width) * static_cast<std::size_t>(height),
                                      maximumDistance * maximumDistance);
  for (const OutlineEdge& edge : edges) {  // each edge changes only the pixels close to it
    const Vector2 low = glm::min(edge.From, edge.To) - maximumDistance,
                  high = glm::max(edge.From, edge.To) + maximumDistance;
    const int left = std::max(0, static_cast<int>(low.x)), right = std::min(width - 1, static_cast<int>(high.x));
    const int bottom = std::max(0, static_cast<int>(low.y)), top = std::min(height - 1, static_cast<int>(high.y));
    for (int y = bottom; y <= top; ++y)
      for (int x = left; x <= right; ++x) {
        float& nearest = squaredDistances[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) +
                                          static_cast<std::size_t>(x)];
        nearest =
            std::min(nearest, SquaredDistance({static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f}, edge));
      }
  }

  std::vector<std::uint8_t> field(squaredDistances.size());
  const auto rows = FindCrossings(edges, height);
  std::size_t pixel = 0;
  for (const auto& row : rows) {
    std::size_t nextCrossing = 0;
    int winding = 0;
    for (int x = 0; x < width; ++x, ++pixel) {
      for (; nextCrossing < row.size() && row[nextCrossing].X <= static_cast<float>(x) + 0.5f; ++nextCrossing)
        winding += row[nextCrossing].Winding;
      const float distance = std::sqrt(squaredDistances[pixel]) * (winding != 0 ? 1.0f : -1.0f);
      field[pixel] =
          static_cast<std::uint8_t>(std::clamp(std::lround(127.5f + distance / maximumDistance * 127.5f), 0l, 255l));
    }
  }
  return field;
}

}  // namespace plom
