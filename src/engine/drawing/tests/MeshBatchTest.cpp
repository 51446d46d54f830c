/*
 * Tests the merging of a house's bricks through draw call counts and captured pictures. The
 * fixture builds the bricks first and then adds the MeshBatch, so that merging starts only after a
 * delay. CountDrawCalls() draws one frame per call and stores the picture, so a test must call it
 * before it looks at LastPicture. Until Rig.Wait() has let the delay pass, the bricks are drawn
 * one by one.
 */
#include "DrawingRig.h"
#include "MeshBatch.h"

namespace plom {
namespace {

constexpr Colour RED{1, 0, 0, 1}, GREEN{0, 1, 0, 1};

// A house of 30 bricks, half of them green. Each brick has a mesh of its own.
class MeshBatchDrawing : public DrawingRig {
 protected:
  void SetUp() override {
    DrawingRig::SetUp();
    House->SetPosition({0, 0, 10});
    for (const Colour colour : {RED, GREEN}) {
      Materials.push_back(std::make_shared<Material>("Custom/TransparentSetting"));
      Materials.back()->SetMainColour(colour);
    }
    for (int i = 0; i < 30; ++i) {
      const auto brick = SceneObject::Create("brick " + std::to_string(i), House.Get());
      brick->SetLocalPosition({i % 6 - 2.5f, i / 6 - 2, 0});
      brick->SetLocalScale({i % 3 ? 0.8f : -0.8f, 0.8f, 0.8f});
      Bricks.push_back(&brick->Add<MeshRenderer>());
      // A copy of the cube for each brick, so that drawing equal meshes together cannot lower the
      // count. Any saving comes from the merging.
      Bricks.back()->SetSharedMesh(std::make_shared<Mesh>(CubeMesh()->Data()));
      // Even bricks are red and odd ones green, so two calls are enough after merging.
      Bricks.back()->SetSharedMaterial(Materials[i % 2]);
    }
    House->Add<MeshBatch>().MergeAfterDelay();
  }
  int CountDrawCalls() {
    LastPicture = Draw();
    return LastDrawStatistics().DrawCallCount;
  }

  Ref<SceneObject> House = SceneObject::Create("house");
  std::vector<MaterialPtr> Materials;
  std::vector<Ref<MeshRenderer>> Bricks;
  Image LastPicture;
};

// Merging the meshes must not change the picture.
TEST_F(MeshBatchDrawing, DrawsEachMaterialInOneCall) {
  EXPECT_EQ(CountDrawCalls(), 30);
  const Image pictureBefore = LastPicture;
  Rig.Wait(2);
  EXPECT_EQ(CountDrawCalls(), 2);
  int differentPixelCount = 0;
  for (int y = 0; y < pictureBefore.Height; ++y)
    for (int x = 0; x < pictureBefore.Width; ++x)
      differentPixelCount += ToText(pictureBefore.PixelAt(x, y)) != ToText(LastPicture.PixelAt(x, y));
  EXPECT_LT(differentPixelCount, pictureBefore.Width * pictureBefore.Height / 1000);
  House->SetPosition({100, 0, 10});
  EXPECT_EQ(CountDrawCalls(), 0);
}

TEST_F(MeshBatchDrawing, ShowsChangedPartsImmediately) {
  Rig.Wait(2);
  ASSERT_EQ(CountDrawCalls(), 2);
  const std::vector<std::pair<const char*, std::function<void(MeshRenderer&)>>> changes{
      {"another material", [&](auto& brick) { brick.SetSharedMaterial(Materials[1]); }},
      {"its own material", [&](auto& brick) { brick.OwnMaterial().SetMainColour(GREEN); }},
      {"hidden", [&](auto& brick) { brick.SetEnabled(false); }},
      {"moved", [&](auto& brick) { brick.Object().Translate(30.0f * RIGHT); }},
      {"destroyed", [&](auto& brick) { DestroyNow(Ref<SceneObject>(&brick.Object())); }},
  };
  // Raised by 2 before each use, so it stays even and picks a different red brick for each change.
  int brickIndex = 6;
  for (const auto& [name, change] : changes) {
    MeshRenderer& brick = *Bricks[brickIndex += 2];
    const Vector3 positionBeforeChange = brick.Object().Position();
    change(brick);
    // The count does not matter here. The call draws the frame that must already show the change.
    CountDrawCalls();
    EXPECT_NE(ColourAt(LastPicture, positionBeforeChange), ToText(RED)) << name;
    Rig.Wait(2);
    EXPECT_LE(CountDrawCalls(), 3) << name;
    // Checked again after the wait, because merging anew must not bring back the old state of the
    // brick.
    EXPECT_NE(ColourAt(LastPicture, positionBeforeChange), ToText(RED)) << name;
  }
  House->SetActive(false);
  EXPECT_EQ(CountDrawCalls(), 0);
  House->SetActive(true);
  // A reactivated house is drawn in parts until it is merged again. One brick is hidden, one
  // destroyed and one moved far away, so fewer than 30 calls are expected.
  EXPECT_GT(CountDrawCalls(), 20);
  Rig.Wait(2);
  EXPECT_LE(CountDrawCalls(), 3);
  // Destroying the house must also remove its bricks and the merged meshes.
  DestroyNow(House);
  EXPECT_EQ(CountDrawCalls(), 0);
}

// Transparent parts cannot be merged, because they must be drawn from far to near.
TEST_F(MeshBatchDrawing, TransparentPartsAreDrawnSeparately) {
  Rig.Wait(2);
  SetGlobalShaderFloat("GlobalTransparency", 0.5f);
  EXPECT_EQ(CountDrawCalls(), 30);
  // At full opacity the merged meshes are used again at once, with no new delay.
  SetGlobalShaderFloat("GlobalTransparency", 1);
  EXPECT_EQ(CountDrawCalls(), 2);
}

}  // namespace
}  // namespace plom
