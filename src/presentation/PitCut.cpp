#include "PitCut.h"

#include <numbers>

namespace plom {
namespace {

constexpr int SIDES = 32;                // of the pit, which looks round
constexpr float INSIDE_RIM = 0.005f;     // metres: how far the band reaches over it
const Vector4 WALL_UV{1, 0.001f, 0, 0};  // a single place in a dash

struct Corner {
  Vector3 Position;
  Vector4 Uv;
};
using Face = std::vector<Corner>;  // convex

// One of the pit's sides, seen from above: which way is out, and how far it lies from the centre.
struct Side {
  Vector3 Out;
  float Distance;
};

// How far the corner lies beyond the side.
float Beyond(const Side& side, const PitOpening& pit, const Corner& corner) {
  return glm::dot(corner.Position - pit.Centre, side.Out) - side.Distance;
}

// What lies beyond the side (way 1), or on the pit's own side of it (way -1).
Face Clipped(const Face& face, const Side& side, const PitOpening& pit, float way) {
  Face kept;
  for (std::size_t i = 0; i < face.size(); ++i) {
    const Corner &a = face[i], &b = face[(i + 1) % face.size()];
    const float ofA = way * Beyond(side, pit, a), ofB = way * Beyond(side, pit, b);
    if (ofA >= 0) kept.push_back(a);
    if ((ofA > 0 && ofB < 0) || (ofA < 0 && ofB > 0)) {
      const float share = ofA / (ofA - ofB);
      kept.push_back({glm::mix(a.Position, b.Position, share), glm::mix(a.Uv, b.Uv, share)});
    }
  }
  return kept;
}

void Add(MeshData& mesh, const Face& face) {
  if (face.size() < 3) return;
  const auto first = static_cast<std::uint32_t>(mesh.Positions.size());
  for (const Corner& corner : face) {
    mesh.Positions.push_back(corner.Position);
    mesh.Uv0.push_back(corner.Uv);
  }
  for (std::uint32_t i = 2; i < face.size(); ++i)
    mesh.Indices().insert(mesh.Indices().end(), {first, first + i - 1, first + i});
}

bool MayMeet(const Face& face, const PitOpening& pit) {
  Bounds box{face.front().Position, face.front().Position};
  for (const Corner& corner : face) box.Include(corner.Position);
  const Vector3 away = pit.Centre - glm::clamp(pit.Centre, box.Minimum, box.Maximum);
  return std::hypot(away.x, away.z) < pit.Radius;
}

// Down from those edges of what was taken away that lie on the side.
void AddWalls(MeshData& mesh, const Face& taken, const Side& side, const PitOpening& pit) {
  constexpr float NEAR = 1e-4f;
  const auto isOnSide = [&](const Corner& corner) { return std::abs(Beyond(side, pit, corner)) < NEAR; };
  const auto floor = [&](Vector3 place) { return Vector3(place.x, pit.Centre.y - pit.Depth, place.z); };
  for (std::size_t i = 0; i < taken.size(); ++i) {
    const Vector3 &a = taken[i].Position, &b = taken[(i + 1) % taken.size()].Position;
    if (isOnSide(taken[i]) && isOnSide(taken[(i + 1) % taken.size()]))
      Add(mesh, {{a, WALL_UV}, {b, WALL_UV}, {floor(b), WALL_UV}, {floor(a), WALL_UV}});
  }
}

std::vector<Side> SidesOf(const PitOpening& pit) {
  std::vector<Side> sides;
  for (int i = 0; i < SIDES; ++i) {
    const float turn = 2 * std::numbers::pi_v<float> * static_cast<float>(i) / SIDES;
    sides.push_back({{std::sin(turn), 0, std::cos(turn)}, pit.Radius - INSIDE_RIM});
  }
  return sides;
}

}  // namespace

MeshData CutAtPit(const MeshData& band, const PitOpening& pit) {
  const std::vector<Side> sides = SidesOf(pit);
  MeshData cut;
  for (std::size_t i = 0; i + 2 < band.Indices().size(); i += 3) {
    Face whole;
    for (std::size_t corner = i; corner < i + 3; ++corner)
      whole.push_back({band.Positions[band.Indices()[corner]], band.Uv0[band.Indices()[corner]]});
    if (!MayMeet(whole, pit)) {
      Add(cut, whole);
      continue;
    }
    // Side by side, what lies beyond is kept; what is left in the end lies over the pit.
    std::vector<Face> kept;
    Face left = whole;
    for (const Side& side : sides) {
      kept.push_back(Clipped(left, side, pit, 1));
      left = Clipped(left, side, pit, -1);
      if (left.size() < 3) break;
    }
    if (left.size() < 3) kept = {whole};  // it only came near
    for (const Face& piece : kept) Add(cut, piece);
    if (left.size() < 3) continue;
    for (const Side& side : sides) AddWalls(cut, left, side, pit);
  }
  return cut;
}

}  // namespace plom
