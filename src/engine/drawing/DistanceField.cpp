#include "DistanceField.h"

#include <algorithm>
#include <cmath>

namespace plom {
namespace {

float SquaredDistance(const Vector2& point, const OutlineEdge& edge) {
  const Vector2 way = edge.To - edge.From, toPoint = point - edge.From;
  const float squaredLength = glm::dot(way, way);
  const float share = squaredLength > 0 ? std::clamp(glm::dot(toPoint, way) / squaredLength, 0.0f, 1.0f) : 0;
  const Vector2 rest = toPoint - way * share;
  return glm::dot(rest, rest);
}

// Where a row's middle line crosses the outline, and in which sense.
struct Crossing {
  float X;
  int Turn;
};

std::vector<std::vector<Crossing>> CrossingsOf(const std::vector<OutlineEdge>& edges, int height) {
  std::vector<std::vector<Crossing>> rows(static_cast<std::size_t>(height));
  for (const OutlineEdge& edge : edges) {
    const bool isRising = edge.To.y > edge.From.y;
    const Vector2& low = isRising ? edge.From : edge.To;
    const Vector2& high = isRising ? edge.To : edge.From;
    const int first = std::max(0, static_cast<int>(std::ceil(low.y - 0.5f)));
    for (int row = first; row < height && static_cast<float>(row) + 0.5f < high.y; ++row) {
      const float share = (static_cast<float>(row) + 0.5f - low.y) / (high.y - low.y);
      rows[static_cast<std::size_t>(row)].push_back({glm::mix(low.x, high.x, share), isRising ? 1 : -1});
    }
  }
  for (auto& row : rows)
    std::sort(row.begin(), row.end(), [](const Crossing& a, const Crossing& b) { return a.X < b.X; });
  return rows;
}

}  // namespace

std::vector<std::uint8_t> MakeDistanceField(const std::vector<OutlineEdge>& edges, int width, int height, int spread) {
  const auto reach = static_cast<float>(spread);
  std::vector<float> squared(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), reach * reach);
  for (const OutlineEdge& edge : edges) {  // each only touches the pixels around it
    const Vector2 minimum = glm::min(edge.From, edge.To) - reach, maximum = glm::max(edge.From, edge.To) + reach;
    const int left = std::max(0, static_cast<int>(minimum.x)), right = std::min(width - 1, static_cast<int>(maximum.x));
    const int bottom = std::max(0, static_cast<int>(minimum.y)),
              top = std::min(height - 1, static_cast<int>(maximum.y));
    for (int y = bottom; y <= top; ++y)
      for (int x = left; x <= right; ++x) {
        float& known =
            squared[static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x)];
        known = std::min(known, SquaredDistance({static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f}, edge));
      }
  }

  std::vector<std::uint8_t> field(squared.size());
  const auto rows = CrossingsOf(edges, height);
  std::size_t pixel = 0;
  for (const auto& row : rows) {
    std::size_t next = 0;
    int turns = 0;
    for (int x = 0; x < width; ++x, ++pixel) {
      for (; next < row.size() && row[next].X <= static_cast<float>(x) + 0.5f; ++next) turns += row[next].Turn;
      const float distance = std::sqrt(squared[pixel]) * (turns != 0 ? 1.0f : -1.0f);
      field[pixel] = static_cast<std::uint8_t>(std::clamp(std::lround(127.5f + distance / reach * 127.5f), 0l, 255l));
    }
  }
  return field;
}

}  // namespace plom
