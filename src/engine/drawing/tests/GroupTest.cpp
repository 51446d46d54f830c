/*
 * Checks that MeshBatch lowers the number of draw calls without changing what is seen. Calls()
 * draws a frame, keeps its picture in Last and returns the number of calls. The tests compare
 * counts and pixels before and after Rig.Wait(), which gives the group time to merge its parts. A
 * change must show in the very next frame, and merging may follow later.
 */
#include "DrawingRig.h"
#include "MeshBatch.h"

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1}, GREEN{0, 1, 0, 1};

// A house of 30 bricks, each its own shape, half of them green.
class GroupDrawing : public DrawingRig {
 protected:
  void SetUp() override {
    DrawingRig::SetUp();
    House->SetPosition({0, 0, 10});
    for (const Colour colour : {RED, GREEN}) {
      Looks.push_back(std::make_shared<Material>("Custom/TransparentSetting"));
      Looks.back()->SetMainColour(colour);
    }
    for (int i = 0; i < 30; ++i) {
      const auto brick = SceneObject::Create("brick " + std::to_string(i), House.Get());
      // Six columns and five rows, centred on the house: x from -2.5 to 2.5, y from -2 to 2.
      brick->SetLocalPosition({i % 6 - 2.5f, i / 6 - 2, 0});
      // Every third brick is mirrored by a negative scale, which reverses the winding of its
      // triangles.
      brick->SetLocalScale({i % 3 ? 0.8f : -0.8f, 0.8f, 0.8f});
      Bricks.push_back(&brick->Add<MeshRenderer>());
      Bricks.back()->SetSharedMesh(std::make_shared<Mesh>(CubeMesh()->Data()));
      Bricks.back()->SetSharedMaterial(Looks[i % 2]);
    }
    House->Add<MeshBatch>().MergeWhenStable();
  }
  int Calls() {
    Last = Draw();
    return LastDrawStatistics().DrawCalls;
  }

  Ref<SceneObject> House = SceneObject::Create("house");
  std::vector<MaterialPtr> Looks;
  std::vector<Ref<MeshRenderer>> Bricks;
  Image Last;
};

TEST_F(GroupDrawing, WhatLooksAlikeGoesInOneCallAndLooksAsBefore) {
  EXPECT_EQ(Calls(), 30);
  const Image before = Last;
  Rig.Wait(2);
  EXPECT_EQ(Calls(), 2);
  int differences = 0;
  for (int y = 0; y < before.Height; ++y)
    for (int x = 0; x < before.Width; ++x) differences += ToText(before.At(x, y)) != ToText(Last.At(x, y));
  // Allows one pixel in a thousand to differ, for example at edges.
  EXPECT_LT(differences, before.Width * before.Height / 1000);
  // Far outside the view, so the merged meshes must have moved with the house.
  House->SetPosition({100, 0, 10});
  EXPECT_EQ(Calls(), 0);
}

TEST_F(GroupDrawing, EachPartShowsItsChangesAtOnce) {
  Rig.Wait(2);
  ASSERT_EQ(Calls(), 2);
  const std::vector<std::pair<const char*, std::function<void(MeshRenderer&)>>> changes{
      {"another look", [&](auto& brick) { brick.SetSharedMaterial(Looks[1]); }},
      {"a look of its own", [&](auto& brick) { brick.OwnMaterial().SetMainColour(GREEN); }},
      {"hidden", [&](auto& brick) { brick.SetEnabled(false); }},
      {"moved", [&](auto& brick) { brick.Object().Translate(30.0f * RIGHT); }},
      {"gone", [&](auto& brick) { DestroyNow(Ref<SceneObject>(&brick.Object())); }},
  };
  int red = 6;
  for (const auto& [name, change] : changes) {
    // Takes bricks 8, 10, 12, 14 and 16. Even numbers have the red material, so a change that is
    // not drawn would leave red behind.
    MeshRenderer& brick = *Bricks[red += 2];
    // Must be read before the change, which may move or destroy the brick.
    const Vector3 place = brick.Object().Position();
    change(brick);
    Calls();
    EXPECT_NE(ColourAt(Last, place), ToText(RED)) << name;
    Rig.Wait(2);
    // Red, green and, from the second change on, the brick with a material of its own.
    EXPECT_LE(Calls(), 3) << name;
    EXPECT_NE(ColourAt(Last, place), ToText(RED)) << name;
  }
  House->SetActive(false);
  EXPECT_EQ(Calls(), 0);
  House->SetActive(true);
  EXPECT_GT(Calls(), 20);
  Rig.Wait(2);
  EXPECT_LE(Calls(), 3);
  DestroyNow(House);
  EXPECT_EQ(Calls(), 0);
}

// Behind a wall that is seen through, the farther ones are drawn first.
TEST_F(GroupDrawing, PartsAreDrawnOneByOneWhileTheWholeIsSeenThrough) {
  Rig.Wait(2);
  SetGlobalFloat("GlobalTransparency", 0.5f);
  EXPECT_EQ(Calls(), 30);
  SetGlobalFloat("GlobalTransparency", 1);
  // Two calls without another wait: the merged meshes were kept while the parts were drawn singly.
  EXPECT_EQ(Calls(), 2);
}

}  // namespace
}  // namespace plom
