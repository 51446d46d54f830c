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
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    RoutineHost->Object().Add<UserLocationManager>();
    Scene = &BuildScene();
    Scene->Tags().MarkerTemplate = &BuildTagMarker;
    Tag->Id = Guid::New();
    Tag->Type = TagType::Warning;
    Scene->CreateTag(Tag, GeoCoordinate(0.00004, 0), GeoCoordinate(0, 0));  // 4.4 m in front of the camera
    Marker = Scene->GetTagById(Tag->Id);
    Rig.RunFrames(3);
  }
  Ref<SceneManager> Scene;
  const TagPtr Tag = std::make_shared<TagViewModel>();
  Ref<TagPreviewController> Marker;
};

TEST_F(TagMarkerTest, TappingMarkerSelectsTag) {
  EXPECT_EQ(Marker->Object().GetInChildren<SpriteRenderer>()->Sprite, Scene->GetTagImage(TagType::Warning));
  std::vector<TagPtr> selectedTags;
  const auto subscription = Scene->OnTagSelected.Subscribe([&](const TagPtr& tag) { selectedTags.push_back(tag); });
  Marker->Initialize(Tag, Scene->GetLandscape());  // a second call must not add a second gesture
  Rig.Tap(Vector2(Camera::Main()->WorldToScreen(Marker->Object().Position())));
  EXPECT_EQ(selectedTags, std::vector<TagPtr>{Tag});
}

// New tags are sent with their height above the ground. Markers must use the same height, or sent tags would move.
TEST_F(TagMarkerTest, TagHeightIsMeasuredFromGround) {
  const Vector3 position = Marker->Object().Position();
  ASSERT_FALSE(Scene->GetLandscape().FindSurfacePoint(position));
  EXPECT_NEAR(Scene->HeightAboveTerrain(position), Tag->GeoLocation.Altitude, 1e-3);
  EXPECT_NEAR(Scene->HeightAboveTerrain(position - UP), Tag->GeoLocation.Altitude - 1, 1e-3);
}

}  // namespace
}  // namespace plom
