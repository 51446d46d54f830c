/*
 * Tests the geometry functions on small shapes whose lengths, areas and volumes can be calculated
 * by hand, and then the renderers that build on them. The helpers AreaOfTriangles() and Volume()
 * add up signed values, so they detect a wrong direction of triangles as well as a wrong size. The
 * renderer tests need a TestRig, whose frames trigger the creation of the meshes.
 */
#include <gmock/gmock.h>

#include "BarycentricCoordinatesBakery.h"
#include "EarClipper.h"
#include "LineBuildUtils.h"
#include "LineUtility.h"
#include "OutlineCrossings.h"
#include "ProceduralMeshUtils.h"
#include "TestRig.h"
#include "VertexRenderer.h"

namespace plom {
namespace {

using namespace ProceduralMeshUtils;
using ::testing::ElementsAre;
using ::testing::Pointwise;

MATCHER(IsNear, "") { return glm::distance(std::get<0>(arg), std::get<1>(arg)) < 1e-4f; }
// Pointwise() also fails if the numbers of points differ.
auto ArePointsNear(const Polyline& expected) { return Pointwise(IsNear(), expected); }

Vector3 X(float x) { return {x, 0, 0}; }

TEST(Polylines, GetMorePointsAtEqualIntervals) {
  const Polyline oneMetreLine{X(0), X(1)};
  // The end is added even if the last interval already reaches it, so X(1) occurs twice. With 0.3
  // m, the last step is only 0.1 m long.
  EXPECT_THAT(DetailLineVertices(oneMetreLine, 0.5f), ArePointsNear({X(0), X(0.5f), X(1), X(1)}));
  EXPECT_THAT(DetailLineVertices(oneMetreLine, 0.3f), ArePointsNear({X(0), X(0.3f), X(0.6f), X(0.9f), X(1)}));
  EXPECT_TRUE(DetailLineVertices(Polyline{X(0)}, 0.5f).empty());
  // The distance is measured along the line and continues round the corner: the third point is at
  // 1 m, which is 0.3 m after the corner at 0.7 m. Neither the corner nor the end is in the
  // result.
  EXPECT_THAT(DetailLineVerticesIgnoreOriginal({X(0), X(0.7f), {0.7f, 0, 0.7f}}, 0.5f),
              ArePointsNear({X(0), X(0.5f), {0.7f, 0, 0.3f}}));
}

TEST(Polylines, SimplifyRemovesPointsOnStraightSegments) {
  const Polyline hill{X(0), X(1), {2, 0.001f, 0}, {3, 0.5f, 0}, {4, 1, 0}, {5, 1, 0}, {6, 1, 0}};
  // The point at x = 3 is only 0.0005 m below the straight line between its neighbours, so it is
  // removed. The points where the slope begins and ends stay.
  EXPECT_THAT(SimplifyPolyline(hill, 0.01f), ArePointsNear({X(0), {2, 0.001f, 0}, {4, 1, 0}, {6, 1, 0}}));
  EXPECT_THAT(SimplifyPolyline({X(0), X(3), X(1)}, 0.01f), ArePointsNear({X(0), X(3), X(1)}));  // the line turns back
  const Polyline ring{X(0), X(1), X(2), {2, 0, 2}, X(0)};
  // The first and last point are equal, and both must be kept for the ring to stay closed.
  EXPECT_THAT(SimplifyPolyline(ring, 0.01f), ArePointsNear({X(0), X(2), {2, 0, 2}, X(0)}));
}

TEST(Polylines, BecomeRibbonsOrRoundedLines) {
  const LineBuildUtils::Points line{{0, 0, 0}, {0, 0, 1}, {0, 0, 4}};  // to the north
  const auto ribbon = LineBuildUtils::CreateLineVertices(line, UP, 0.5f);
  // Two segments with two triangles each have 12 vertices.
  ASSERT_EQ(ribbon.size(), 12u);
  EXPECT_NEAR(ribbon[0].x, 0.5f, 1e-5f);  // the eastern edge comes first
  float length = 0;
  const auto uvs = LineBuildUtils::CreateLineUvs(12, line, length);
  EXPECT_FLOAT_EQ(length, 4);
  // The second vertex of the line is at 1 m of 4 m, thus 0.25. It occurs at the end of the first
  // segment and, from index 6, at the start of the second one.
  EXPECT_FLOAT_EQ(uvs[2].y, 0.25f);
  EXPECT_FLOAT_EQ(uvs[6].y, 0.25f);
  EXPECT_FLOAT_EQ(uvs[11].y, 1);

  // An arc rounds a right angle. The middle node is on this arc, and its direction is halfway between both segments.
  const auto nodes = NodesOfRoundedLine({{0, 0, 0}, {0, 0, 4}, {4, 0, 4}}, 0.5f);
  ASSERT_EQ(nodes.size(), 3u);
  EXPECT_NEAR(ToEuler(nodes[1].Rotation).y, 45, 0.01);
  // The centre of the arc is 0.5 m from both segments, so the middle node must be at this distance
  // from (0.5, 3.5).
  EXPECT_NEAR(glm::distance(nodes[1].Position, Vector3(0.5f, 0, 3.5f)), 0.5f, 1e-3f);
  EXPECT_NEAR(ToEuler(nodes[2].Rotation).y, 90, 0.01);
  EXPECT_EQ(NodesOfRoundedLine({X(0), X(1), X(2)}, 0.5f).size(), 3u);
  EXPECT_EQ(NodesOfRoundedLine({X(0), X(2), X(1)}, 0.5f).size(), 3u);  // the line turns back

  // Faults in surveyed data: a repeated vertex, a sharp turn back, a spike in the middle of a line.
  const auto repeatedVertexNodes = NodesOfRoundedLine({{0, 0, 0}, {0, 0, 4}, {0, 0, 4}, {4, 0, 4}}, 0.5f);
  ASSERT_EQ(repeatedVertexNodes.size(), 3u);
  EXPECT_TRUE(NearlyEqual(repeatedVertexNodes[1].Position, nodes[1].Position));
  EXPECT_NEAR(ToEuler(repeatedVertexNodes[2].Rotation).y, 90, 0.01);
  // The line turns back almost completely. The node stays at the corner instead of being moved to
  // an arc.
  EXPECT_TRUE(NearlyEqual(NodesOfRoundedLine({X(0), X(4), {0, 0, 0.01f}}, 0.5f)[1].Position, X(4)));
  const auto spikeNodes = NodesOfRoundedLine({{0, 0, 0}, {0, 0, 4}, {0, 0, 2}, {4, 0, 2}}, 0.1f);
  ASSERT_EQ(spikeNodes.size(), 4u);
  // The right edge stays on the same side, so the strip is not twisted.
  for (std::size_t i = 1; i < spikeNodes.size(); ++i)
    EXPECT_GT(glm::dot(spikeNodes[i - 1].Rotation * RIGHT, spikeNodes[i].Rotation * RIGHT), 0) << i;
}

float AreaOfTriangles(const std::vector<Vector2>& ring, const std::vector<std::uint32_t>& triangles) {
  float area = 0;
  for (std::size_t i = 0; i + 2 < triangles.size(); i += 3) {
    const Vector2 a = ring[triangles[i]], ab = ring[triangles[i + 1]] - a, ac = ring[triangles[i + 2]] - a;
    // Positive for clockwise triangles: (0, 0), (0, 2), (2, 2) gives (2 * 2 - 0 * 2) / 2 = 2. Each
    // triangle is checked by itself, as otherwise one in the wrong direction could cancel out a
    // surplus elsewhere.
    const float clockwiseArea = (ab.y * ac.x - ab.x * ac.y) / 2;
    EXPECT_GE(clockwiseArea, 0);
    area += clockwiseArea;
  }
  return area;
}

// The result must be clockwise for rings of either direction. The expected areas follow from
// simple parts: the L is 3 + 2, and the comb has four strips, 1 wide and on average 2 high, thus
// 8.
TEST(EarClipper, TriangulatesAnyRingClockwise) {
  const struct {
    const char* CaseName;
    std::vector<Vector2> Ring;
    float Area;
  } cases[]{{"square", {{0, 0}, {0, 2}, {2, 2}, {2, 0}}, 4},
            {"a counter-clockwise square", {{0, 0}, {2, 0}, {2, 2}, {0, 2}}, 4},
            {"vertices on straight sides", {{0, 0}, {0, 1}, {0, 2}, {1, 2}, {2, 2}, {2, 0}, {1, 0}}, 4},
            {"repeated vertices", {{0, 0}, {0, 0}, {0, 2}, {2, 2}, {2, 2}, {2, 0}}, 4},
            {"an L", {{0, 0}, {0, 3}, {1, 3}, {1, 1}, {3, 1}, {3, 0}}, 5},
            {"a comb", {{0, 0}, {0, 3}, {1, 1}, {2, 3}, {3, 1}, {4, 3}, {4, 0}}, 8},
            {"a line", {{0, 0}, {1, 1}, {2, 2}}, 0}};
  for (const auto& [caseName, ring, expectedArea] : cases) {
    SCOPED_TRACE(caseName);
    EXPECT_NEAR(AreaOfTriangles(ring, Triangulate(ring)), expectedArea, 1e-5f);
  }
}

// Areas that an outline encloses more than once count once. The bow tie falls into two triangles
// of area 1. The hole leaves 16 - 4 = 12. The loop at a vertex lies within the shape, so the area
// remains 16 - 1 = 15 and there is one ring.
TEST(OutlineCrossings, CuttingOutlineKeepsEnclosedArea) {
  using Outline = std::vector<Vector2>;
  const struct {
    const char* CaseName;
    Outline Ring;
    std::size_t RingCount;
    float Area;
  } cases[]{{"a square", {{0, 0}, {0, 2}, {2, 2}, {2, 0}}, 1, 4},
            {"a bow tie", {{0, 0}, {2, 2}, {2, 0}, {0, 2}}, 2, 2},
            {"a bow tie with a vertex in its middle", {{0, 0}, {1, 1}, {2, 2}, {2, 0}, {1, 1}, {0, 2}}, 2, 2},
            {"a bow tie with a vertex on a side", {{0, 0}, {1, 1}, {2, 2}, {2, 0}, {0, 2}}, 2, 2},
            {"a hole behind a bridge",
             {{0, 0}, {0, 4}, {4, 4}, {4, 0}, {0, 0}, {1, 1}, {3, 1}, {3, 3}, {1, 3}, {1, 1}},
             1,
             12},
            {"a loop at a vertex", {{0, 0}, {0, 4}, {4, 4}, {4, 1}, {2, 1}, {2, 2}, {3, 2}, {3, 0}}, 1, 15},
            {"a star", {{0, 3}, {2, -3}, {-3, 1}, {3, 1}, {-2, -3}}, 1, 12.2386f}};
  for (const auto& [caseName, ring, expectedRingCount, expectedArea] : cases) {
    SCOPED_TRACE(caseName);
    std::vector<Vector3> outline;
    // The outline lies at a height of 5, which the cut rings must keep.
    for (const Vector2& corner : ring) outline.emplace_back(corner.x, 5, corner.y);
    const auto cutRings = CutRingAtCrossings(outline);
    EXPECT_EQ(cutRings.size(), expectedRingCount);
    float filledArea = 0;
    for (const auto& cutRing : cutRings) {
      Outline flatRing;
      for (const Vector3& corner : cutRing) flatRing.emplace_back(corner.x, corner.z);
      filledArea += AreaOfTriangles(flatRing, Triangulate(flatRing));
      EXPECT_EQ(cutRing.front().y, 5);
    }
    EXPECT_NEAR(filledArea, expectedArea, 1e-2f);
  }
}

// Cutting an outline with very many crossings would take too long, so such areas are not filled.
TEST(OutlineCrossings, ReturnsNoRingsForTooManyCrossings) {
  // The remainders scatter the points, so that the segments cross very often, but identically in
  // each run. The largest product is about 1.05 billion and still fits into an int.
  std::vector<Vector3> scribble;
  for (int i = 0; i < 10000; ++i)
    scribble.emplace_back(static_cast<float>(i * 7919 % 997), 0, static_cast<float>(i * 104729 % 1009));
  EXPECT_TRUE(CutRingAtCrossings(scribble).empty());
}

TEST(Barycentric, MarksVerticesOfEachTriangle) {
  using enum BarycentricMarker;
  // Vertices 2 and 1 already have the third and second marker from the first triangle, so vertex 3
  // must get the first one.
  EXPECT_THAT(BarycentricCoordinatesBakery::GenerateBarycentricMass(4, {0, 1, 2, 2, 1, 3}),
              ElementsAre(First, Second, Third, First));
  // The marker goes into the last two components, while the texture coordinates in the first two
  // are kept.
  EXPECT_EQ(BarycentricCoordinatesBakery::BakeBarycentricToUV({0.2f, 0.7f, 0, 0}, First), Vector4(0.2f, 0.7f, 1, 0));
}

// Returns the volume of a closed shape. It is positive if the triangles face outwards, as rays and light require.
float Volume(const MeshData& mesh) {
  float volume = 0;
  for (std::size_t i = 0; i + 2 < mesh.Indices().size(); i += 3) {
    const Vector3 a = mesh.Positions[mesh.Indices()[i]], b = mesh.Positions[mesh.Indices()[i + 1]],
                  c = mesh.Positions[mesh.Indices()[i + 2]];
    // This is the signed volume of the tetrahedron between the triangle and the origin. For a
    // closed shape, the parts outside it cancel each other out.
    volume += glm::dot(a, glm::cross(b, c)) / 6;
  }
  return volume;
}

// Also checks the size of the meshes of pipes, lines and areas, and that their triangles face outwards.
TEST(VertexRenderers, CreateMeshOnceAfterRebuild) {
  TestRig rig;
  const auto buildMesh = [&](VertexRenderer& renderer, const Polyline& vertices) {
    renderer.SetVertices(vertices);
    // SetVertices() alone would keep a mesh that exists already.
    renderer.Rebuild();
    rig.RunFrames();
    return renderer.Object().Get<MeshRenderer>()->SharedMesh();
  };
  auto& tube = SceneObject::Create("Pipe")->Add<TubeRenderer>();
  tube.Radius = 0.5f;
  tube.CrossSegments = 4;
  EXPECT_FALSE(buildMesh(tube, {X(0)}));
  const MeshPtr pipeMesh = buildMesh(tube, {X(0), X(10)});
  ASSERT_TRUE(pipeMesh);
  EXPECT_NEAR(pipeMesh->LocalBounds().Size().y, 1, 1e-4f);
  // The pipe is open at both ends, so only the sign is meaningful here.
  EXPECT_GT(Volume(pipeMesh->Data()), 0);
  rig.RunFrames(3);
  // Further frames must not create the mesh again, so the pointer stays the same.
  EXPECT_EQ(tube.Object().Get<MeshRenderer>()->SharedMesh(), pipeMesh);
  EXPECT_FALSE(buildMesh(tube, {}));

  auto& lineRenderer = SceneObject::Create("Band")->Add<PlainLineRenderer>();
  lineRenderer.Init(-0.5f, 0.25f);
  const MeshPtr lineMesh = buildMesh(lineRenderer, {X(0), X(4)});
  // 4 m long, 2 * 0.25 m wide and 0.5 m high gives 1 cubic metre. The negative height extends the
  // band downwards from the line.
  EXPECT_NEAR(Volume(lineMesh->Data()), 1, 1e-4f);
  EXPECT_NEAR(lineMesh->LocalBounds().Minimum.y, -0.5f, 1e-5f);

  auto& areaRenderer = SceneObject::Create("Basin")->Add<AreaRenderer>();
  areaRenderer.Init(2, true);
  const Polyline square{{0, 0, 0}, {0, 0, 1}, {1, 0, 1}, {1, 0, 0}};
  EXPECT_NEAR(Volume(buildMesh(areaRenderer, square)->Data()), 2, 1e-4f);
  // The same square, but its vertices are in the opposite order, and the first one is repeated at the end.
  EXPECT_NEAR(Volume(buildMesh(areaRenderer, {square[0], square[3], square[2], square[1], square[0]})->Data()), 2,
              1e-4f);
}

// Meshes with thousands of vertices are created on another thread. Changes made in the meantime are not lost.
TEST(VertexRenderers, CreateLargeMeshesInTheBackground) {
  TestRig rig;
  Polyline star;
  // Far more than the 200 vertices that AreaRenderer handles within a frame.
  constexpr int VERTEX_COUNT = 2000;
  for (int i = 0; i < VERTEX_COUNT; ++i) {
    const float angle = 6.2831853f * static_cast<float>(i) / VERTEX_COUNT;
    star.push_back(Vector3(std::sin(angle), 0, std::cos(angle)) * (i % 2 ? 40.0f : 50.0f));
  }
  auto& areaRenderer = SceneObject::Create("Lake")->Add<AreaRenderer>();
  areaRenderer.SetVertices(star);
  rig.RunFrames();
  const auto& renderer = *areaRenderer.Object().Get<MeshRenderer>();
  // The end of the frame has only started the job, so there is no mesh yet.
  EXPECT_FALSE(renderer.SharedMesh());
  for (Vector3& vertex : star) vertex.y = 7;
  areaRenderer.SetVertices(star);  // as when terrain is loaded while the mesh is created
  areaRenderer.Rebuild();
  // The first job still has the old vertices at height 0, and its mesh may appear first. Only a
  // maximum above 0 proves that the second build has used the new ones.
  ASSERT_TRUE(
      rig.RunUntil([&] { return renderer.SharedMesh() && renderer.SharedMesh()->LocalBounds().Maximum.y > 0; }));
  EXPECT_TRUE(areaRenderer.IsBuilt());
}

TEST(VertexRenderers, PipesKeepTheirWidthAtBends) {
  TestRig rig;
  const struct {
    const char* CaseName;
    Polyline Line;
  } cases[]{{"a right angle", {{0, 0, 0}, {0, 0, 10}, {10, 0, 10}}},
            {"south over uneven ground", {{0, 0, 0}, {0, 0.2f, -10}, {0.2f, 0.2f, -20}}},
            {"down and on", {{0, 0, 0}, {10, 0, 0}, {10, -10, 0}, {10, -10, 10}}},
            {"a turn back", {{0, 0, 0}, {0, 0, 10}, {0, 0, -10}}},
            {"a repeated vertex", {{0, 0, 0}, {0, 0, 10}, {0, 0, 10}, {10, 0, 10}}}};
  for (const auto& [caseName, line] : cases) {
    SCOPED_TRACE(caseName);
    auto& tube = SceneObject::Create(caseName)->Add<TubeRenderer>();
    tube.Radius = 0.1f;
    tube.CrossSegments = 12;
    tube.SetVertices(line);
    rig.RunFrames();
    const MeshData& mesh = tube.Object().Get<MeshRenderer>()->SharedMesh()->Data();
    float surfaceArea = 0, lineLength = 0;
    for (std::size_t i = 0; i + 2 < mesh.Indices().size(); i += 3) {
      const Vector3 a = mesh.Positions[mesh.Indices()[i]];
      surfaceArea += glm::length(glm::cross(mesh.Positions[mesh.Indices()[i + 1]] - a,
                                            mesh.Positions[mesh.Indices()[i + 2]] - a)) /
                     2;
    }
    for (std::size_t i = 1; i < line.size(); ++i) lineLength += glm::distance(line[i - 1], line[i]);
    // Each side is 2 * 0.1 * sin(15°) = 0.0518 m wide, and twelve of them make 0.621 m. A pipe
    // that became narrower at a bend would have less surface per metre. The tolerance leaves room
    // for the small triangles between the two rings at a bend.
    EXPECT_NEAR(surfaceArea / lineLength, 0.621f, 0.01f);  // the circumference of the twelve sides
  }
}

}  // namespace
}  // namespace plom
