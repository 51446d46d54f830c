/*
 * Label placement is checked against worked positions along lines and inside a square, and outline
 * width against distance. The builders are called directly with plain coordinates, so no scene or
 * frames are needed. Lines and areas are fed with irregular input too: uneven vertices, a bend,
 * both ring directions and a repeated vertex.
 */
#include <gmock/gmock.h>

#include "LabelBuilders.h"
#include "OutlineFocusIndicator.h"

namespace plom {
namespace {

TEST(Labels, AreAlongALineExceptAtItsEnds) {
  // A 35 m line is split into three parts of 11.6667 m, with labels at the two inner borders; up
  // to 20 m there is one label in the middle.
  const std::pair<float, std::vector<float>> cases[]{{5, {2.5f}}, {15, {7.5f}}, {20, {10}}, {35, {11.6667f, 23.3333f}}};
  for (const auto& [length, expectedPositions] : cases) {
    std::vector<float> positions;
    for (const auto& label : LineLabelBuilder::GetLineLabelsDto({{0, 0, 0}, {2, 0, 0}, {length, 0, 0}}, 10))
      positions.push_back(label.LabelPosition.x);
    EXPECT_THAT(positions, ::testing::Pointwise(::testing::FloatNear(1e-3f), expectedPositions)) << length;
  }
  // The segments are 4 m and about 6.32 m long, so the middle, at 5.16 m, lies on the second one,
  // which starts at vertex 1.
  const auto labelsAroundBend = LineLabelBuilder::GetLineLabelsDto({{0, -1, 0}, {4, -1, 0}, {4, -3, 6}}, 10);
  ASSERT_EQ(labelsAroundBend.size(), 1u);
  EXPECT_EQ(labelsAroundBend.front().Start, 1u);
}

TEST(Labels, AreInsideTheOutlineOfAnArea) {
  std::vector<Vector3> square{{0, 0, 0}, {0, 0, 20}, {20, 0, 20}, {20, 0, 0}, {0, 0, 0}};  // a closed ring
  for (int i = 0; i < 3; ++i) {
    const std::vector<Vector3> positions = AreaLabelBuilder::GetLabelsPlace(square);
    EXPECT_THAT(positions.size(), ::testing::AllOf(::testing::Ge(3u), ::testing::Le(4u)));
    for (const Vector3& position : positions) {
      // Becomes negative outside the square, so a label there fails the check as well.
      const float distanceToEdge = std::min({position.x, position.z, 20 - position.x, 20 - position.z});
      EXPECT_NEAR(distanceToEdge, std::sqrt(0.5f), 1e-3f);
    }
    // The passes use the original order, the reversed order, and the original order with the extra
    // vertex.
    std::reverse(square.begin(), square.end());
    if (i == 1) square.push_back(square.front());  // the first vertex is repeated twice, as in some records
  }
}

TEST(Outline, IsThinnerFarAway) {
  for (const auto& [metres, expectedWidth] : {std::pair{9.0f, 5.0f}, {18.0f, 4.0f}, {30.0f, 2.0f}})
    EXPECT_NEAR(OutlineFocusIndicator::CalculateOutlineWidth(metres), expectedWidth, 1e-5f);
}

}  // namespace
}  // namespace plom
