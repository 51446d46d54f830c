#include "PitCut.h"

#include <gtest/gtest.h>

#include "AreaBuilder.h"
#include "LineBuildUtils.h"

namespace plom {
namespace {

constexpr float HALF_WIDTH = 0.05f;

MeshData Band(const std::vector<Vector3>& line) {
  MeshData band;
  band.Positions = LineBuildUtils::CreateLineVertices(line, UP, HALF_WIDTH);
  band.Indices() = LineBuildUtils::CreateLineTriangles(line.size());
  band.Uv0.assign(band.Positions.size(), Vector4(0));
  return band;
}

struct Measured {
  float Ground = 0, Walls = 0;  // square metres
  float Lowest = 0;
};

Measured Measure(const MeshData& band) {
  Measured sum;
  for (std::size_t i = 0; i + 2 < band.Indices().size(); i += 3) {
    const auto corner = [&](std::size_t k) { return band.Positions[band.Indices()[i + k]]; };
    const Vector3 area = glm::cross(corner(1) - corner(0), corner(2) - corner(0)) / 2.0f;
    sum.Ground += std::abs(area.y);
    sum.Walls += std::hypot(area.x, area.z);
    for (std::size_t k = 0; k < 3; ++k) sum.Lowest = std::min(sum.Lowest, corner(k).y);
  }
  return sum;
}

// A single stretch of 20 m, ten centimetres wide, on the ground.
TEST(PitCut, TakesWhatLiesOverThePitAndNoMore) {
  const struct {
    const char* Name;
    PitOpening Pit;
    float Length;  // metres that are left
    int Rims;      // where the band meets the pit
  } cases[]{
      {"beside it", {{10, 0, 3}, 1, 2}, 20, 0},       {"near it", {{10, 0, 1.1f}, 1, 2}, 20, 0},
      {"across", {{10, 0, 0}, 1, 2}, 18, 2},          {"a small one", {{10, 0, 0}, 0.3f, 2}, 19.4f, 2},
      {"at the end", {{0, 0, 0}, 1.5f, 2}, 18.5f, 1}, {"under all of it", {{10, 0, 0}, 12, 2}, 0, 0},
  };
  const MeshData band = Band({{0, 0, 0}, {20, 0, 0}});
  for (const auto& [name, pit, length, rims] : cases) {
    SCOPED_TRACE(name);
    const Measured cut = Measure(CutAtPit(band, pit));
    EXPECT_NEAR(cut.Ground, length * 2 * HALF_WIDTH, 0.004f);
    EXPECT_NEAR(cut.Walls, static_cast<float>(rims) * 2 * HALF_WIDTH * pit.Depth, 0.03f);
    EXPECT_NEAR(cut.Lowest, rims ? -pit.Depth : 0, 1e-5f);
  }
}

}  // namespace
}  // namespace plom
