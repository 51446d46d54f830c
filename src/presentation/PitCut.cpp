#include "PitCut.h"

#include <numbers>

namespace plom {
namespace {

constexpr int SIDES = 32;                // the pit is a polygon that looks round
constexpr float INSIDE_RIM = 0.005f;     // metres by which the mark extends over the pit's edge
const Vector4 WALL_UV{1, 0.001f, 0, 0};  // texture coordinates inside a dash, so that walls have no gaps

struct Vertex {
  Vector3 Position;
  Vector4 Uv;
};
using Face = std::vector<Vertex>;  // a convex polygon

// A side of the pit, seen from above: its outward direction, and its distance from the centre.
struct Side {
  Vector3 Outwards;
  float Distance;
};

// Returns the distance from the side to the vertex; it is negative on the pit's side.
float DistanceOutside(const Side& side, const PitOpening& pit, const Vertex& vertex) {
  return glm::dot(vertex.Position - pit.Centre, side.Outwards) - side.Distance;
}

// Returns the part of the face outside the side (sign 1) or inside it (sign -1).
Face Clipped(const Face& face, const Side& side, const PitOpening& pit, float sign) {
  Face clippedFace;
  for (std::size_t i = 0; i < face.size(); ++i) {
    const Vertex &a = face[i], &b = face[(i + 1) % face.size()];
    const float distanceA = sign * DistanceOutside(side, pit, a), distanceB = sign * DistanceOutside(side, pit, b);
    if (distanceA >= 0) clippedFace.push_back(a);
    if ((distanceA > 0 && distanceB < 0) || (distanceA < 0 && distanceB > 0)) {
      const float ratio = distanceA / (distanceA - distanceB);
      clippedFace.push_back({glm::mix(a.Position, b.Position, ratio), glm::mix(a.Uv, b.Uv, ratio)});
    }
  }
  return clippedFace;
}

void Add(MeshData& mesh, const Face& face) {
  if (face.size() < 3) return;
  const auto firstIndex = static_cast<std::uint32_t>(mesh.Positions.size());
  for (const Vertex& vertex : face) {
    mesh.Positions.push_back(vertex.Position);
    mesh.Uv0.push_back(vertex.Uv);
  }
  for (std::uint32_t i = 2; i < face.size(); ++i)
    mesh.Indices().insert(mesh.Indices().end(), {firstIndex, firstIndex + i - 1, firstIndex + i});
}

bool MayOverlap(const Face& face, const PitOpening& pit) {
  Bounds box{face.front().Position, face.front().Position};
  for (const Vertex& vertex : face) box.Include(vertex.Position);
  const Vector3 offset = pit.Centre - glm::clamp(pit.Centre, box.Minimum, box.Maximum);
  return std::hypot(offset.x, offset.z) < pit.Radius;
}

// Where the part of a mark above the pit was removed at this side of the pit, adds a wall down to the pit's floor.
void AddWalls(MeshData& mesh, const Face& removed, const Side& side, const PitOpening& pit) {
  constexpr float TOLERANCE = 1e-4f;
  const auto isOnSide = [&](const Vertex& vertex) { return std::abs(DistanceOutside(side, pit, vertex)) < TOLERANCE; };
  const auto floor = [&](Vector3 position) { return Vector3(position.x, pit.Centre.y - pit.Depth, position.z); };
  for (std::size_t i = 0; i < removed.size(); ++i) {
    const Vector3 &a = removed[i].Position, &b = removed[(i + 1) % removed.size()].Position;
    if (isOnSide(removed[i]) && isOnSide(removed[(i + 1) % removed.size()]))
      Add(mesh, {{a, WALL_UV}, {b, WALL_UV}, {floor(b), WALL_UV}, {floor(a), WALL_UV}});
  }
}

std::vector<Side> SidesOf(const PitOpening& pit) {
  std::vector<Side> sides;
  for (int i = 0; i < SIDES; ++i) {
    const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / SIDES;
    sides.push_back({{std::sin(angle), 0, std::cos(angle)}, pit.Radius - INSIDE_RIM});
  }
  return sides;
}

}  // namespace

MeshData CutAtPit(const MeshData& mark, const PitOpening& pit) {
  const std::vector<Side> sides = SidesOf(pit);
  MeshData cutMark;
  for (std::size_t i = 0; i + 2 < mark.Indices().size(); i += 3) {
    Face face;
    for (std::size_t vertex = i; vertex < i + 3; ++vertex)
      face.push_back({mark.Positions[mark.Indices()[vertex]], mark.Uv0[mark.Indices()[vertex]]});
    if (!MayOverlap(face, pit)) {
      Add(cutMark, face);
      continue;
    }
    // Cuts the face at each side of the pit, and keeps the outer pieces. The last piece, above the pit, is removed.
    std::vector<Face> keptPieces;
    Face insidePiece = face;
    for (const Side& side : sides) {
      keptPieces.push_back(Clipped(insidePiece, side, pit, 1));
      insidePiece = Clipped(insidePiece, side, pit, -1);
      if (insidePiece.size() < 3) break;
    }
    if (insidePiece.size() < 3) keptPieces = {face};  // the pit does not touch the face
    for (const Face& piece : keptPieces) Add(cutMark, piece);
    if (insidePiece.size() < 3) continue;
    for (const Side& side : sides) AddWalls(cutMark, insidePiece, side, pit);
  }
  return cutMark;
}

}  // namespace plom
