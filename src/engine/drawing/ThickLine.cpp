#include "ThickLine.h"

namespace plom {
namespace {

constexpr float SHORTEST = 1e-6f;   // metres; shorter pieces have no direction
constexpr float LONGEST_MITRE = 3;  // half widths; sharper bends are cut square

Vector3 NormalizedOr(const Vector3& vector, const Vector3& otherwise) {
  const float length = glm::length(vector);
  return length > SHORTEST * SHORTEST ? vector / length : otherwise;
}

// Without repeated points; a closed line ends where it begins.
std::vector<Vector3> Corners(const ThickLine& band) {
  std::vector<Vector3> corners;
  const auto add = [&](const Vector3& point) {
    if (corners.empty() || glm::distance(corners.back(), point) > SHORTEST) corners.push_back(point);
  };
  for (const Vector3& point : band.Points) add(point);
  if (band.IsClosed && corners.size() > 2) add(corners.front());
  return corners;
}

}  // namespace

MeshData ThickLine::Build() const {
  MeshData data;
  const std::vector<Vector3> corners = Corners(*this);
  if (corners.size() < 2) return data;
  const std::size_t pieces = corners.size() - 1;
  const bool isRing = IsClosed && corners.front() == corners.back();
  float length = 0;
  for (std::size_t i = 0; i < pieces; ++i) length += glm::distance(corners[i], corners[i + 1]);

  const auto facingAt = [&](std::size_t i) { return FacesEye ? EyeOrNormal - corners[i] : EyeOrNormal; };
  const auto acrossOf = [&](std::size_t piece, std::size_t at) {
    return NormalizedOr(glm::cross(corners[piece + 1] - corners[piece], facingAt(at)), RIGHT);
  };
  // The upper edge's way from a corner, in half widths, as the piece needs it that meets another one there.
  const auto edgeAt = [&](std::size_t piece, std::size_t other, std::size_t at) {
    const Vector3 own = acrossOf(piece, at);
    const Vector3 between = NormalizedOr(own + acrossOf(other, at), own);
    const float share = glm::dot(between, own);
    return share * LONGEST_MITRE >= 1 ? between / share : own;
  };

  float way = 0;
  const float repeat = IsTiled ? std::max(StartWidth, SHORTEST) : length;
  const auto addCorner = [&](std::size_t at, const Vector3& edge, const Vector3& direction) {
    const float share = way / length;
    const Vector3 half = edge * glm::mix(StartWidth, EndWidth, share) / 2.0f;
    const Vector3 normal = NormalizedOr(facingAt(at), UP);
    for (const float side : {0.0f, 1.0f}) {
      const Vector3 offset = half * (side * 2 - 1);
      data.Positions.push_back(corners[at] + offset);
      data.Normals.push_back(normal);
      data.Uv0.emplace_back((way + glm::dot(offset, direction)) / repeat, side, 0, 0);  // straight up to the mitre
      data.Colours.push_back(Mix(StartColour, EndColour, share));
    }
  };
  for (std::size_t i = 0; i < pieces; ++i) {
    const std::size_t before = i > 0 ? i - 1 : isRing ? pieces - 1 : i;
    const std::size_t after = i + 1 < pieces ? i + 1 : isRing ? 0 : i;
    const auto first = static_cast<std::uint32_t>(data.Positions.size());
    const Vector3 direction = glm::normalize(corners[i + 1] - corners[i]);
    addCorner(i, edgeAt(i, before, i), direction);
    way += glm::distance(corners[i], corners[i + 1]);
    addCorner(i + 1, edgeAt(i, after, i + 1), direction);
    for (const std::uint32_t index : {0u, 1u, 3u, 0u, 3u, 2u}) data.Indices().push_back(first + index);
  }
  return data;
}

}  // namespace plom
