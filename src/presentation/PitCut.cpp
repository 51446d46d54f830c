#include "PitCut.h"

#include <numbers>

namespace plom {
namespace {

constexpr int PIT_SIDE_COUNT = 32;     // of the polygon that represents the round pit
constexpr float RIM_OVERLAP = 0.005f;  // metres by which marks extend over the pit's edge
// Texture coordinates of the strips on the pit's wall. They are inside the first dash if the mark is up to 500 m long,
// so that the strips have no gaps.
const Vector4 WALL_UV{1, 0.001f, 0, 0};

struct Vertex {
  Vector3 Position;
  Vector4 Uv;
};
using Face = std::vector<Vertex>;  // a convex polygon

// A side of the pit, seen from above: its outward direction, and its distance from the centre.
struct PitSide {
  Vector3 OutwardDirection;
  float Distance;
};

// Returns the horizontal distance in metres from this side of the pit to the vertex. It is negative towards the pit's
// centre.
float SignedDistanceFromSide(const PitSide& side, const PitOpening& pit, const Vertex& vertex) {
  return glm::dot(vertex.Position - pit.Centre, side.OutwardDirection) - side.Distance;
}

// Returns the part of the face outside this side of the pit if sign is 1, or inside it if sign is -1.
Face ClipFace(const Face& face, const PitSide& side, const PitOpening& pit, float sign) {
  Face clippedFace;
  for (std::size_t i = 0; i < face.size(); ++i) {
    const Vertex &a = face[i], &b = face[(i + 1) % face.size()];
    const float distanceA = sign * SignedDistanceFromSide(side, pit, a),
                distanceB = sign * SignedDistanceFromSide(side, pit, b);
    if (distanceA >= 0) clippedFace.push_back(a);
    if ((distanceA > 0 && distanceB < 0) || (distanceA < 0 && distanceB > 0)) {
      const float ratio = distanceA / (distanceA - distanceB);
      clippedFace.push_back({glm::mix(a.Position, b.Position, ratio), glm::mix(a.Uv, b.Uv, ratio)});
    }
  }
  return clippedFace;
}

void AddFace(MeshData& mesh, const Face& face) {
  if (face.size() < 3) return;
  const auto firstIndex = static_cast<std::uint32_t>(mesh.Positions.size());
  for (const Vertex& vertex : face) {
    mesh.Positions.push_back(vertex.Position);
    mesh.Uv0.push_back(vertex.Uv);
  }
  for (std::uint32_t i = 2; i < face.size(); ++i)
    mesh.Indices().insert(mesh.Indices().end(), {firstIndex, firstIndex + i - 1, firstIndex + i});
}

bool MayBeOverPit(const Face& face, const PitOpening& pit) {
  Bounds box{face.front().Position, face.front().Position};
  for (const Vertex& vertex : face) box.Include(vertex.Position);
  const Vector3 offset = pit.Centre - glm::clamp(pit.Centre, box.Minimum, box.Maximum);
  return std::hypot(offset.x, offset.z) < pit.Radius;
}

// Adds a wall down to the pit's floor wherever the removed piece of a mark ends at this side of the pit.
void AddWalls(MeshData& mesh, const Face& removedPiece, const PitSide& side, const PitOpening& pit) {
  constexpr float TOLERANCE = 1e-4f;
  const auto isOnSide = [&](const Vertex& vertex) {
    return std::abs(SignedDistanceFromSide(side, pit, vertex)) < TOLERANCE;
  };
  const auto moveToFloor = [&](Vector3 position) { return Vector3(position.x, pit.Centre.y - pit.Depth, position.z); };
  for (std::size_t i = 0; i < removedPiece.size(); ++i) {
    const Vector3 &a = removedPiece[i].Position, &b = removedPiece[(i + 1) % removedPiece.size()].Position;
    if (isOnSide(removedPiece[i]) && isOnSide(removedPiece[(i + 1) % removedPiece.size()]))
      AddFace(mesh, {{a, WALL_UV}, {b, WALL_UV}, {moveToFloor(b), WALL_UV}, {moveToFloor(a), WALL_UV}});
  }
}

std::vector<PitSide> SidesOf(const PitOpening& pit) {
  std::vector<PitSide> sides;
  for (int i = 0; i < PIT_SIDE_COUNT; ++i) {
    const float angle = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / PIT_SIDE_COUNT;
    sides.push_back({{std::sin(angle), 0, std::cos(angle)}, pit.Radius - RIM_OVERLAP});
  }
  return sides;
}

}  // namespace

MeshData CutMarkAtPit(const MeshData& mark, const PitOpening& pit) {
  const std::vector<PitSide> sides = SidesOf(pit);
  MeshData cutMark;
  for (std::size_t i = 0; i + 2 < mark.Indices().size(); i += 3) {
    Face face;
    for (std::size_t vertex = i; vertex < i + 3; ++vertex)
      face.push_back({mark.Positions[mark.Indices()[vertex]], mark.Uv0[mark.Indices()[vertex]]});
    if (!MayBeOverPit(face, pit)) {
      AddFace(cutMark, face);
      continue;
    }
    // Cuts the face at each side of the pit, and keeps the outer pieces. The last piece, above the pit, is removed.
    std::vector<Face> keptPieces;
    Face insidePiece = face;
    for (const PitSide& side : sides) {
      keptPieces.push_back(ClipFace(insidePiece, side, pit, 1));
      insidePiece = ClipFace(insidePiece, side, pit, -1);
      if (insidePiece.size() < 3) break;
    }
    if (insidePiece.size() < 3) keptPieces = {face};  // the pit does not touch the face
    for (const Face& piece : keptPieces) AddFace(cutMark, piece);
    if (insidePiece.size() < 3) continue;
    for (const PitSide& side : sides) AddWalls(cutMark, insidePiece, side, pit);
  }
  return cutMark;
}

}  // namespace plom
