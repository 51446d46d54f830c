#include "Icons.h"

#include <map>
#include <sstream>

#include "Placement.h"

namespace plom {
namespace {

constexpr int ICON_SIDE_PIXELS = 96;
constexpr float GRID_SIZE = 24, HALF_STROKE_WIDTH = 1.1f;

struct DrawingPiece {
  std::vector<Vector2> Points;
  float HalfWidth = HALF_STROKE_WIDTH;
  bool IsFilled = false;
};

std::vector<Vector2> ArcPoints(const Vector2& centre, float radius, float fromDegrees, float toDegrees) {
  constexpr float STEP_DEGREES = 10;
  const int stepCount = std::max(1, static_cast<int>(std::ceil((toDegrees - fromDegrees) / STEP_DEGREES)));
  std::vector<Vector2> points;
  for (int i = 0; i <= stepCount; ++i) {
    const float angleRadians =
        glm::radians(fromDegrees + (toDegrees - fromDegrees) * static_cast<float>(i) / static_cast<float>(stepCount));
    points.push_back(centre + radius * Vector2(std::cos(angleRadians), std::sin(angleRadians)));
  }
  return points;
}

DrawingPiece ParseDrawingPiece(const std::string& text) {
  std::istringstream stream(text);
  char pieceKind = 0;
  stream >> std::ws;
  if (std::isalpha(stream.peek()) || stream.peek() == '.') stream >> pieceKind;
  std::vector<float> numbers;
  for (float number; stream >> number;) numbers.push_back(number);
  const auto throwUnlessValid = [&](bool isValid) {
    if (!isValid || !stream.eof()) throw std::invalid_argument("An icon has a piece that cannot be read: " + text);
  };
  if (pieceKind == 'o' || pieceKind == '.' || pieceKind == 'a') {
    throwUnlessValid(numbers.size() == (pieceKind == 'a' ? 5u : 3u));
    const Vector2 centre(numbers[0], numbers[1]);
    if (pieceKind == '.') return {{centre, centre}, numbers[2]};
    return {pieceKind == 'o' ? ArcPoints(centre, numbers[2], 0, 360)
                             : ArcPoints(centre, numbers[2], numbers[3], numbers[4])};
  }
  throwUnlessValid((pieceKind == 0 || pieceKind == 'f') && numbers.size() >= 4 && numbers.size() % 2 == 0);
  DrawingPiece piece{.Points = {}, .IsFilled = pieceKind == 'f'};
  for (std::size_t i = 0; i < numbers.size(); i += 2) piece.Points.emplace_back(numbers[i], numbers[i + 1]);
  if (piece.IsFilled) piece.Points.push_back(piece.Points.front());
  return piece;
}

// Returns the distance from a point to the edge of a drawing's piece. The distance is negative inside the piece.
float SignedDistance(const DrawingPiece& piece, const Vector2& point) {
  float nearestDistance = GRID_SIZE;
  bool isInside = false;
  for (std::size_t i = 1; i < piece.Points.size(); ++i) {
    const Vector2 segmentStart = piece.Points[i - 1], segment = piece.Points[i] - segmentStart;
    const float lengthSquared = glm::dot(segment, segment);
    const float ratioAlongSegment =
        lengthSquared > 0 ? std::clamp(glm::dot(point - segmentStart, segment) / lengthSquared, 0.0f, 1.0f) : 0;
    nearestDistance = std::min(nearestDistance, glm::distance(point, segmentStart + ratioAlongSegment * segment));
    if ((segmentStart.y > point.y) != (segmentStart.y + segment.y > point.y) &&
        point.x < segmentStart.x + segment.x * (point.y - segmentStart.y) / segment.y)
      isInside = !isInside;
  }
  return piece.IsFilled && isInside ? -nearestDistance : nearestDistance - piece.HalfWidth;
}

TexturePtr RenderIcon(std::string_view drawing) {
  std::vector<DrawingPiece> pieces;
  std::istringstream drawingStream{std::string(drawing)};
  for (std::string pieceText; std::getline(drawingStream, pieceText, ',');)
    pieces.push_back(ParseDrawingPiece(pieceText));
  Image image(ICON_SIDE_PIXELS, ICON_SIDE_PIXELS);
  for (int y = 0; y < ICON_SIDE_PIXELS; ++y)
    for (int x = 0; x < ICON_SIDE_PIXELS; ++x) {
      const Vector2 point = (Vector2(x, y) + 0.5f) * (GRID_SIZE / ICON_SIDE_PIXELS);
      float distanceToIcon = GRID_SIZE;
      for (const DrawingPiece& piece : pieces) distanceToIcon = std::min(distanceToIcon, SignedDistance(piece, point));
      image.SetPixel(x, y,
                     WHITE.WithAlpha(std::clamp(0.5f - distanceToIcon * (ICON_SIDE_PIXELS / GRID_SIZE), 0.0f, 1.0f)));
    }
  return std::make_shared<Texture>(std::move(image));
}

}  // namespace

TexturePtr IconTexture(std::string_view drawing) {
  static std::map<std::string, TexturePtr, std::less<>> cache;
  const auto cachedIcon = cache.find(drawing);
  return cachedIcon != cache.end() ? cachedIcon->second : cache.emplace(drawing, RenderIcon(drawing)).first->second;
}

}  // namespace plom
