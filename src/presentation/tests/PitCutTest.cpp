/*
 * A flat strip is cut at pits of various sizes and places, and the result is judged by its areas
 * instead of its exact triangles. CreateMark() builds the strip, CutMarkAtPit() cuts it, and
 * MeasureMark() adds up what lies flat and what stands upright. This way the tests do not depend
 * on how the cut divides the mesh.
 */
#include "PitCut.h"

#include <gtest/gtest.h>

#include "AreaBuilder.h"
#include "LineBuildUtils.h"

namespace plom {
namespace {

constexpr float MARK_HALF_WIDTH = 0.05f;

MeshData CreateMark(const std::vector<Vector3>& line) {
  MeshData mark;
  mark.Positions = LineBuildUtils::CreateLineVertices(line, UP, MARK_HALF_WIDTH);
  mark.Indices() = LineBuildUtils::CreateLineTriangles(line.size());
  mark.Uv0.assign(mark.Positions.size(), Vector4(0));
  return mark;
}

struct MarkSize {
  float GroundArea = 0, WallArea = 0;  // square metres
  float LowestHeight = 0;
};

// Half the cross product of two edges is a vector as long as the triangle's area. Its vertical
// part is the area seen from above and its horizontal part the area seen from the side. Taking
// absolute values makes the winding irrelevant.
MarkSize MeasureMark(const MeshData& mark) {
  MarkSize markSize;
  // Written as a sum because size() - 2 would wrap around for an empty mesh, which is what may
  // remain when the pit covers the whole mark.
  for (std::size_t i = 0; i + 2 < mark.Indices().size(); i += 3) {
    const auto cornerPosition = [&](std::size_t k) { return mark.Positions[mark.Indices()[i + k]]; };
    const Vector3 areaVector =
        glm::cross(cornerPosition(1) - cornerPosition(0), cornerPosition(2) - cornerPosition(0)) / 2.0f;
    markSize.GroundArea += std::abs(areaVector.y);
    markSize.WallArea += std::hypot(areaVector.x, areaVector.z);
    for (std::size_t k = 0; k < 3; ++k) markSize.LowestHeight = std::min(markSize.LowestHeight, cornerPosition(k).y);
  }
  return markSize;
}

// The mark is a single segment of 20 m, 10 cm wide.
TEST(PitCut, RemovesOnlyThePartAboveThePit) {
  // A pit that reaches 1 m from its centre takes 2 m from the mark, which leaves 18 m; at the
  // mark's end, one that reaches 1.5 m takes only 1.5 m. The pit "near it" misses the mark's edge
  // by 5 cm.
  const struct {
    const char* Name;
    PitOpening Pit;
    float Length;  // metres of the mark that remain
    int RimCount;  // number of places where the mark meets the pit's rim
  } cases[]{
      {"beside it", {{10, 0, 3}, 1, 2}, 20, 0},       {"near it", {{10, 0, 1.1f}, 1, 2}, 20, 0},
      {"across", {{10, 0, 0}, 1, 2}, 18, 2},          {"a small one", {{10, 0, 0}, 0.3f, 2}, 19.4f, 2},
      {"at the end", {{0, 0, 0}, 1.5f, 2}, 18.5f, 1}, {"under all of it", {{10, 0, 0}, 12, 2}, 0, 0},
  };
  const MeshData mark = CreateMark({{0, 0, 0}, {20, 0, 0}});
  for (const auto& [name, pit, remainingLength, rimCount] : cases) {
    SCOPED_TRACE(name);
    const MarkSize cutMarkSize = MeasureMark(CutMarkAtPit(mark, pit));
    EXPECT_NEAR(cutMarkSize.GroundArea, remainingLength * 2 * MARK_HALF_WIDTH, 0.004f);
    // Where the mark meets the rim, a strip 0.1 m wide hangs down to the pit's floor: 0.2 square
    // metres per place at a depth of 2 m.
    EXPECT_NEAR(cutMarkSize.WallArea, static_cast<float>(rimCount) * 2 * MARK_HALF_WIDTH * pit.Depth, 0.03f);
    EXPECT_NEAR(cutMarkSize.LowestHeight, rimCount ? -pit.Depth : 0, 1e-5f);
  }
}

}  // namespace
}  // namespace plom
