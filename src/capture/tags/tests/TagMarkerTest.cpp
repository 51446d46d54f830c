#include "TagMarker.h"

#include "Camera.h"
#include "PlomTest.h"
#include "Renderer.h"
#include "SceneBuilder.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

class TagMarkerTest : public PlomTest {
 protected:
  TagMarkerTest() {
    const auto eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->Add<Camera>();
    Owner->Object().Add<UserLocationManager>();
    Scene = &BuildScene();
    Scene->Tags().Marker = &BuildTagMarker;
    Tag->Id = Guid::New();
    Tag->Type = TagType::Warning;
    Scene->CreateTag(Tag, GeoCoordinate(0.00004, 0), GeoCoordinate(0, 0));  // 4.4 m ahead
    Marker = Scene->GetTagById(Tag->Id);
    Rig.RunFrames(3);
  }
  Ref<SceneManager> Scene;
  const TagPtr Tag = std::make_shared<TagViewModel>();
  Ref<TagPreviewController> Marker;
};

TEST_F(TagMarkerTest, ATapOnItsSignSelectsIt) {
  EXPECT_EQ(Marker->Object().GetInChildren<SpriteRenderer>()->Sprite, Scene->GetTagImage(TagType::Warning));
  std::vector<TagPtr> selected;
  const auto listening = Scene->OnTagSelected.Subscribe([&](const TagPtr& tag) { selected.push_back(tag); });
  Marker->Initialize(Tag, Scene->GetLandscape());  // the second time, as after an update
  Rig.Tap(Vector2(Camera::Main()->WorldToScreen(Marker->Object().Position())));
  EXPECT_EQ(selected, std::vector<TagPtr>{Tag});
}

// What is sent of a new tag brings it back to where it was placed.
TEST_F(TagMarkerTest, ItsHeightCountsFromTheGroundAlsoWithoutTerrain) {
  const Vector3 place = Marker->Object().Position();
  ASSERT_FALSE(Scene->GetLandscape().FindSurfacePoint(place));
  EXPECT_NEAR(Scene->HeightAboveTrueGround(place), Tag->GeoLocation.Altitude, 1e-3);
  EXPECT_NEAR(Scene->HeightAboveTrueGround(place - UP), Tag->GeoLocation.Altitude - 1, 1e-3);
}

}  // namespace
}  // namespace plom
