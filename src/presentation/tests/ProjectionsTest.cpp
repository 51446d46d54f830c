/*
 * Marks on the ground are created, run through frames and then inspected through their meshes,
 * materials and ray casts. Arrows are read from a child object's mesh, so frames must run before
 * their positions are asked for. Further tests check which areas write depth, and that a manhole
 * mark can switch to the cover's outline and back.
 */
#include <gmock/gmock.h>

#include "AreaBuilder.h"
#include "ManholeProjectionDecorator.h"
#include "PointsConfig.h"
#include "Rays.h"
#include "TestRig.h"

namespace plom {
namespace {

class ProjectionsTest : public ::testing::Test {
 protected:
  // Needs a child named "Arrows" whose renderer already has a mesh; there is no check for either.
  static const MeshData& ArrowMesh(const SceneObject& markObject) {
    return markObject.FindChild("Arrows")->Get<MeshRenderer>()->SharedMesh()->Data();
  }
  static std::vector<float> ArrowPositions(const SceneObject& markObject) {
    constexpr std::size_t VERTICES_PER_ARROW = 4;  // the first one is the tip
    std::vector<float> positions;
    const std::vector<Vector3>& vertices = ArrowMesh(markObject).Positions;
    // The arrow's middle is taken halfway between its tip and the second vertex, which is how the
    // expected positions below are meant.
    for (std::size_t i = 0; i < vertices.size(); i += VERTICES_PER_ARROW)
      positions.push_back((vertices[i].x + vertices[i + 1].x) / 2);
    return positions;
  }
  TestRig Rig;
};

TEST_F(ProjectionsTest, MarksKeepColourAndArrowsAfterRebuild) {
  const auto markObject =
      AreaBuilder::CreateDashedProjection({{0, 0, 0}, {0, 0, 0}, {3, 0, 0}}, "Band", "#FF0000", true, 0.025f, 0.05f);
  auto& markRenderer = *markObject->Get<ProjectionRenderer>();
  // The first vertex was given twice, and the repeated one must be dropped: a segment without
  // length has no direction.
  EXPECT_EQ(markRenderer.Vertices().size(), 2u);
  Rig.RunFrames();
  const auto currentMaterial = [&]() -> const Material& { return *markObject->Get<MeshRenderer>()->SharedMaterial(); };
  // The 3 m line repeats its texture 30 times, once every 0.1 m.
  EXPECT_NEAR(currentMaterial().TextureScale("_MainTex").y, 30, 1e-3f);
  // Arrows are 1 m apart, each shifted by 0.025 m so that it sits in the middle of a dash.
  EXPECT_THAT(ArrowPositions(*markObject),
              ::testing::ElementsAre(::testing::FloatNear(1.025f, 1e-4f), ::testing::FloatNear(2.025f, 1e-4f)));
  EXPECT_GT(ArrowMesh(*markObject).Positions.front().x, 1);              // the arrow points along the line
  EXPECT_TRUE(NearlyEqual(ArrowMesh(*markObject).Normals.front(), UP));  // visible from above

  markRenderer.SetColour({0, 1, 0, 1});
  markRenderer.SetTexture(nullptr);
  // Rebuilding must keep the colour and the missing texture set just above, and must replace the
  // arrows instead of adding two more.
  markRenderer.Rebuild();
  Rig.RunFrames();
  EXPECT_EQ(currentMaterial().MainColour(), Colour(0, 1, 0, 1));
  EXPECT_EQ(currentMaterial().MainTexture(), nullptr);
  EXPECT_EQ(ArrowPositions(*markObject).size(), 2u);
  RayHit hit;
  // The ray starts 1 m above the line's middle and goes down, so it also shows that the mark can
  // be hit from above.
  EXPECT_TRUE(CastRay({{1.5f, 1, 0}, -UP}, 5, ALL_LAYERS, hit));
  EXPECT_EQ(hit.HitCollider->Object().Name(), "Band");
}

// Arrows must not be in a gap between dashes: the next dash would touch the tip and look like the arrow's tail.
TEST_F(ProjectionsTest, ArrowsAreInTheMiddleOfADash) {
  // Dash centres are at 0.25, 1.25, 2.25 and so on. A line of 5.3 m has its middle at 2.65,
  // nearest to the centre at 2.25. One of 0.2 m ends before the first centre, so its own middle,
  // 0.1, is used. At 10.4 m the line reaches the centre at 10.25; at 10.1 m it does not, and the
  // arrow stays near the middle.
  const std::pair<float, float> cases[]{{0.2f, 0.1f},  {0.8f, 0.25f},  {1.2f, 0.25f},
                                        {5.3f, 2.25f}, {10.1f, 5.25f}, {10.4f, 10.25f}};
  for (const auto& [length, expectedPosition] : cases) {
    SCOPED_TRACE(length);
    const auto mark = AreaBuilder::CreateDashedProjection({{0, 0, 0}, {length, 0, 0}}, "Band", "#FF0000", false);
    Rig.RunFrames();
    EXPECT_THAT(ArrowPositions(*mark), ::testing::ElementsAre(::testing::FloatNear(expectedPosition, 1e-4f)));
  }
}

// In all render modes, even those that replace the shader, flat areas must not hide marks, labels and pipes.
TEST_F(ProjectionsTest, FlatAreasDoNotChangeDepthBuffer) {
  for (const auto& [areaHeight, writesDepth] : {std::pair(0.0f, false), {0.05f, false}, {1.0f, true}}) {
    const auto area =
        AreaBuilder::CreateArea("Pavement", "#FF0000", ObjectType::Area, areaHeight, {{}, FORWARD, RIGHT});
    Material& material = area->Get<MeshRenderer>()->OwnMaterial();
    for (const char* shader : {"Custom/TransparentSetting", "PitClipping", "EdgeOutlines"}) {
      // Switching the shader must not bring back that shader's own depth setting, so the state is
      // checked again after each switch.
      material.SetShader(shader);
      EXPECT_EQ(material.CurrentRenderState().WritesDepth, writesDepth) << shader << ", " << areaHeight;
    }
  }
}

TEST_F(ProjectionsTest, ManholeMarkCanShowTheCoverOutline) {
  const auto mark = SceneObject::Create("Mark");
  auto& renderer = mark->Add<MeshRenderer>();
  auto& decorator = mark->Add<ManholeProjectionDecorator>();
  // The renderer has no mesh or texture yet, so there is nothing to return to later, and Init()
  // refuses.
  EXPECT_THROW(decorator.Init(QuadMesh(), Vector3(1), nullptr), std::invalid_argument);
  renderer.SetSharedMesh(QuadMesh());
  renderer.OwnMaterial().SetMainTexture(PointsConfig::ProjectionTexture());
  decorator.Init(PointsConfig::GetManholeProjection(Point3DShape::ManholeSquareType3), {2, 2, 1}, nullptr);
  decorator.SetActiveManholeSpecializedProjection();
  const Bounds outlineBounds = renderer.WorldBounds();
  // The outline is scaled by {2, 2, 1}, so it reaches from -1 to 1 on both axes.
  EXPECT_TRUE(NearlyEqual(outlineBounds.Size(), {2, 2, 0}));
  RayHit hit;
  mark->Add<MeshCollider>();
  // A ray close to the corner hits the ring, while one through the centre passes, because the
  // outline is hollow.
  EXPECT_TRUE(CastRay({{0.95f, 0.95f, -1}, FORWARD}, 5, ALL_LAYERS, hit));
  EXPECT_FALSE(CastRay({{0, 0, -1}, FORWARD}, 5, ALL_LAYERS, hit));
  decorator.SetActiveOriginPointProjection();
  // The mesh and texture that the renderer had before Init() must come back.
  EXPECT_EQ(renderer.SharedMesh(), QuadMesh());
  EXPECT_EQ(renderer.SharedMaterial()->MainTexture(), PointsConfig::ProjectionTexture());
}

}  // namespace
}  // namespace plom
