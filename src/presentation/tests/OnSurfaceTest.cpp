/*
 * Objects and lines are attached to a fake ground, and their local heights are compared after the
 * ground moves or shrinks. A test sets the ground through ChangeGround(), which also raises the
 * event that the followers listen to; RunFrames() is needed first, so that newly added components
 * start. The root is at height 10, so a follower's local height is its own offset plus the ground
 * height minus 10. Where no surface was ever found, the fallback of the height reference is used
 * instead.
 */
#include "OnSurface.h"

#include <gmock/gmock.h>

#include "Camera.h"
#include "TestRig.h"

namespace plom {
namespace {

// Flat ground, which ends at EasternEnd.
struct Ground : Component, ISurfacePointDetector {
  float Height = 0, EasternEnd = 100;
  Event<> Changed;
  // Heights are in world coordinates, and a point exactly at EasternEnd still has ground.
  std::optional<Vector3> FindSurfacePoint(const Vector3& point) const override {
    if (point.x > EasternEnd) return std::nullopt;
    return Vector3(point.x, Height, point.z);
  }
};

class OnSurfaceTest : public ::testing::Test {
 protected:
  OnSurfaceTest() {
    Root->SetPosition({0, 10, 0});
    Terrain = &SceneObject::Create("Ground")->Add<Ground>();
    Terrain->Height = 13;
    // The last value replaces the ground's local height where there is no surface; it is not added
    // to heights that were found.
    TerrainReference = {Root, Terrain, &Terrain->Changed, -1.5f};
  }
  // Both values are set before the event is raised, so that followers never see a half-changed
  // ground.
  void ChangeGround(float height, float easternEnd) {
    Terrain->Height = height;
    Terrain->EasternEnd = easternEnd;
    Terrain->Changed.Invoke();
  }

  // Declared first, so it is constructed before the scene objects below and destroyed after them.
  TestRig Rig;
  const Ref<SceneObject> Root = SceneObject::Create("Root");
  Ref<Ground> Terrain;
  HeightReference TerrainReference;
};

TEST_F(OnSurfaceTest, ObjectsFollowSurfaceWhereItExists) {
  const auto hydrant = SceneObject::Create("Hydrant", &*Root);
  hydrant->Add<OnSurfaceObject>().Init(1.2, TerrainReference);
  const auto hydrantHeight = [&] { return hydrant->LocalPosition().y; };
  Rig.RunFrames();
  // 1.2 + 13 - 10 = 4.2; the fallback of -1.5 plays no part, because there is ground below.
  EXPECT_NEAR(hydrantHeight(), 4.2f, 1e-5f);
  ChangeGround(10, 100);
  EXPECT_NEAR(hydrantHeight(), 1.2f, 1e-5f);
  ChangeGround(50, -1);  // there is no surface below the object any more
  Terrain->Changed.Invoke();
  // The last height found is kept, rather than the fallback, which would give -0.3.
  EXPECT_NEAR(hydrantHeight(), 1.2f, 1e-5f);

  const auto objectBeyondGround = SceneObject::Create("Beyond", &*Root);
  objectBeyondGround->Add<OnSurfaceObject>().Init(1.2, TerrainReference);
  Rig.RunFrames();
  EXPECT_NEAR(objectBeyondGround->LocalPosition().y, 1.2f - 1.5f, 1e-5f);
}

TEST_F(OnSurfaceTest, EachLineVertexFollowsSurface) {
  const auto pipe = SceneObject::Create("Pipe", &*Root);
  auto& renderer = pipe->Add<TubeRenderer>();
  renderer.Radius = 0.1f;
  renderer.SetVertices({{0, 0, 0}, {50, 0, 0}, {60, 0, 0}, {100, 0, 0}});
  auto& follower = pipe->Add<OnSurfaceLine>();
  // Four vertices need four heights, so three are rejected.
  EXPECT_THROW(follower.Init(renderer, {-1, -1, -2}, TerrainReference), std::invalid_argument);
  follower.Init(renderer, {-1, -1, -2, -2}, TerrainReference);
  const auto heightsOf = [](const VertexRenderer& line) {
    std::vector<float> vertexHeights;
    for (const Vector3& vertex : line.Vertices()) vertexHeights.push_back(vertex.y);
    return vertexHeights;
  };
  Rig.RunFrames();
  // The ground is at 3 in the root's coordinates: 3 - 1 = 2 for the first two vertices and 3 - 2 =
  // 1 for the others.
  EXPECT_THAT(heightsOf(renderer), ::testing::ElementsAre(2, 2, 1, 1));

  // Copied while the ground is at 13, so the copy starts with the vertex heights 2, 2, 1, 1.
  const auto pipeCopy = Copy(*pipe, &*Root);
  // The last vertex is outside the ground, but a point near it on the line is inside.
  ChangeGround(11, 98.9f);
  EXPECT_THAT(heightsOf(renderer), ::testing::ElementsAre(0, 0, -1, -1));
  ChangeGround(12, 55);  // vertices outside the ground keep their height
  // Only the vertices at 0 and 50 are still above ground and rise to 2 - 1 = 1; those at 60 and
  // 100 keep -1.
  EXPECT_THAT(heightsOf(renderer), ::testing::ElementsAre(1, 1, -1, -1));
  Rig.RunFrames();
  // The mesh must be rebuilt too: its top is the highest vertex, at 1, plus up to the radius of
  // 0.1.
  EXPECT_NEAR(renderer.Object().Get<MeshRenderer>()->SharedMesh()->LocalBounds().Maximum.y, 1, 0.11f);
  // The last two vertices still have the height that was copied. Had the copy followed the ground
  // to 11 before its first frame, they would be at -1.
  EXPECT_THAT(heightsOf(*pipeCopy->Get<TubeRenderer>()), ::testing::ElementsAre(1, 1, 1, 1));
  EXPECT_EQ(Rig.LogCount("never set"), 0);

  Destroy(pipe);  // takes effect at the end of the frame, after the ground has changed
  EXPECT_NO_THROW(ChangeGround(13, 100));
}

TEST_F(OnSurfaceTest, ObjectsNearTheUserFollowFirst) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  std::vector<Ref<SceneObject>> valves;
  for (int i = 0; i < 5000; ++i) {
    valves.push_back(SceneObject::Create("Valve", &*Root));
    // The first 4990 valves are 50 m from the root and the last ten are 5 m from it, so the near
    // ones are also the last to be created.
    valves.back()->SetLocalPosition({i < 4990 ? 50 : 5, 0, 0});
    valves.back()->Add<OnSurfaceObject>().Init(0, TerrainReference);
  }
  Rig.RunFrames(2);
  ChangeGround(11, 100);
  const auto hasFollowedGround = [&](const Ref<SceneObject>& valve) { return valve->LocalPosition().y == 1; };
  // No frame runs between the change and this check, so the near valves must move within the event
  // itself, while the rest of the work is left for later frames.
  EXPECT_TRUE(std::all_of(valves.end() - 10, valves.end(), hasFollowedGround));
  EXPECT_FALSE(std::ranges::all_of(valves, hasFollowedGround));
  ChangeGround(12, 100);  // before all valves have followed the first change
  Rig.RunFrames();
  // Destroyed after one frame, when updates may still be waiting, to show that a vanished object
  // does not stop the others.
  Destroy(valves[3000]);
  ChangeGround(11, 100);
  Rig.RunFrames(10);
  // The destroyed valve must leave the list before the check below reads the position of each one.
  valves.erase(valves.begin() + 3000);
  EXPECT_TRUE(std::ranges::all_of(valves, hasFollowedGround));
}

TEST_F(OnSurfaceTest, MissingInitOrRootCausesError) {
  SceneObject::Create("Lost")->Add<OnSurfaceObject>();
  SceneObject::Create("Lost line")->Add<OnSurfaceLine>();
  Rig.RunFrames();
  // The text also matches "Lost line", hence two messages for the two components.
  EXPECT_EQ(Rig.LogCount("Start method called prior to initialization Lost"), 2);
  // The surface detector is valid here, so it is the null root that is rejected.
  EXPECT_THROW(SceneObject::Create("Rootless")->Add<OnSurfaceObject>().Init(0, {nullptr, Terrain}),
               std::invalid_argument);
}

}  // namespace
}  // namespace plom
