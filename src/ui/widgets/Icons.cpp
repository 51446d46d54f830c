#include "Icons.h"

#include <map>
#include <sstream>

#include "Placement.h"

namespace plom {
namespace {

constexpr int PIXELS = 96;
constexpr float GRID = 24, HALF_STROKE = 1.1f;

struct Piece {
  std::vector<Vector2> Points;
  float HalfWidth = HALF_STROKE;
  bool IsFilled = false;
};

std::vector<Vector2> Arc(const Vector2& centre, float radius, float from, float to) {
  constexpr float STEP = 10;  // degrees
  const int steps = std::max(1, static_cast<int>(std::ceil((to - from) / STEP)));
  std::vector<Vector2> points;
  for (int i = 0; i <= steps; ++i) {
    const float angle = glm::radians(from + (to - from) * static_cast<float>(i) / static_cast<float>(steps));
    points.push_back(centre + radius * Vector2(std::cos(angle), std::sin(angle)));
  }
  return points;
}

Piece ReadPiece(const std::string& text) {
  std::istringstream words(text);
  char kind = 0;
  words >> std::ws;
  if (std::isalpha(words.peek()) || words.peek() == '.') words >> kind;
  std::vector<float> numbers;
  for (float number; words >> number;) numbers.push_back(number);
  const auto expect = [&](bool isValid) {
    if (!isValid || !words.eof()) throw std::invalid_argument("An icon has a piece that cannot be read: " + text);
  };
  if (kind == 'o' || kind == '.' || kind == 'a') {
    expect(numbers.size() == (kind == 'a' ? 5u : 3u));
    const Vector2 centre(numbers[0], numbers[1]);
    if (kind == '.') return {{centre, centre}, numbers[2]};
    return {kind == 'o' ? Arc(centre, numbers[2], 0, 360) : Arc(centre, numbers[2], numbers[3], numbers[4])};
  }
  expect((kind == 0 || kind == 'f') && numbers.size() >= 4 && numbers.size() % 2 == 0);
  Piece piece{.Points = {}, .IsFilled = kind == 'f'};
  for (std::size_t i = 0; i < numbers.size(); i += 2) piece.Points.emplace_back(numbers[i], numbers[i + 1]);
  if (piece.IsFilled) piece.Points.push_back(piece.Points.front());
  return piece;
}

// Returns the distance from a point to the edge of a piece. It is negative inside the piece.
float SignedDistance(const Piece& piece, const Vector2& point) {
  float nearestDistance = GRID;
  bool isInside = false;
  for (std::size_t i = 1; i < piece.Points.size(); ++i) {
    const Vector2 a = piece.Points[i - 1], segment = piece.Points[i] - a;
    const float lengthSquared = glm::dot(segment, segment);
    const float ratio = lengthSquared > 0 ? std::clamp(glm::dot(point - a, segment) / lengthSquared, 0.0f, 1.0f) : 0;
    nearestDistance = std::min(nearestDistance, glm::distance(point, a + ratio * segment));
    if ((a.y > point.y) != (a.y + segment.y > point.y) && point.x < a.x + segment.x * (point.y - a.y) / segment.y)
      isInside = !isInside;
  }
  return piece.IsFilled && isInside ? -nearestDistance : nearestDistance - piece.HalfWidth;
}

TexturePtr Render(std::string_view drawing) {
  std::vector<Piece> pieces;
  std::istringstream text{std::string(drawing)};
  for (std::string piece; std::getline(text, piece, ',');) pieces.push_back(ReadPiece(piece));
  Image image(PIXELS, PIXELS);
  for (int y = 0; y < PIXELS; ++y)
    for (int x = 0; x < PIXELS; ++x) {
      const Vector2 point = (Vector2(x, y) + 0.5f) * (GRID / PIXELS);
      float distance = GRID;
      for (const Piece& piece : pieces) distance = std::min(distance, SignedDistance(piece, point));
      image.Set(x, y, WHITE.WithAlpha(std::clamp(0.5f - distance * (PIXELS / GRID), 0.0f, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(image));
}

}  // namespace

TexturePtr IconTexture(std::string_view drawing) {
  static std::map<std::string, TexturePtr, std::less<>> cache;
  const auto cached = cache.find(drawing);
  return cached != cache.end() ? cached->second : cache.emplace(drawing, Render(drawing)).first->second;
}

}  // namespace plom
