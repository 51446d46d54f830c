#include "Graphics2d.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Renderer.h"
#include "SceneRig.h"

namespace plom {
namespace {

class SceneTagsTest : public SceneTest {
 protected:
  static TagPtr Tag(TagType type = TagType::Comment) {
    const auto tag = std::make_shared<TagViewModel>();
    tag->Id = Guid::New();
    tag->Type = type;
    return tag;
  }
  TagPtr Create(double metresAboveGround) {
    const TagPtr tag = Tag();
    Scene->CreateTag(tag, GeoCoordinate(Site.Latitude, Site.Longitude, metresAboveGround), Site);
    return tag;
  }
  std::vector<std::string> Comments() const {
    std::vector<std::string> comments;
    for (const auto* tag : Scene->GetTagsRootContainer().GetAllInChildren<TagPreviewController>(true))
      comments.push_back(tag->TagModel->Comment);
    std::ranges::sort(comments);
    return comments;
  }
  float HeightOf(const Guid& id) const {
    const Vector3 place = Scene->GetTagById(id)->Object().Position();
    return place.y - Scene->GetLandscape().GetSurfacePoint(place).y;
  }
};

TEST_F(SceneTagsTest, TheNewerObjectOfATagTakesTheEarlierOnesPlace) {
  ASSERT_TRUE(Load());
  const std::vector<std::string> loaded = Comments();
  ASSERT_EQ(loaded.size(), 4u);
  const struct {
    const char* Name;
    std::function<void()> Happens;
  } cases[]{{"the user walks on",
             [&] {
               Eye->SetPosition({50, 0, 0});
             }},
            {"the scene loads anew",
             [&] {
               Eye->SetPosition({});
               EXPECT_TRUE(Load());
             }},
            {"a tag is created again", [&] {
               const auto* tag = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
               const TagPtr record = tag->TagModel;
               Scene->CreateTag(record, record->GeoLocation.ToGeoCoordinate(), Site);
             }}};
  for (const auto& [name, happens] : cases) {
    happens();
    Rig.Wait(3);
    EXPECT_EQ(Comments(), loaded) << name;
  }
}

TEST_F(SceneTagsTest, TagsThatFailedComeLater) {
  Server.Fail({.Path = "/tags/inradius", .Status = 500, .Times = 2});
  ASSERT_TRUE(Load());
  EXPECT_EQ(Comments().size(), 0u);
  Rig.Wait(35);  // after 10 seconds, then after 20
  EXPECT_EQ(Comments().size(), 4u);
  EXPECT_EQ(Requested("/tags/inradius"), 3);
}

TEST_F(SceneTagsTest, HeightsCountFromTheTerrainInEitherMode) {
  ASSERT_TRUE(Load());
  const TagPtr tag = Create(1.5);
  for (int i = 0; i < 2; ++i) {
    EXPECT_NEAR(HeightOf(tag->Id), 1.5f, 1e-3f);
    Scene->ToggleLandscapeMode();
  }
}

TEST_F(SceneTagsTest, APitChangesOnlyWhatLiesUnderground) {
  ASSERT_TRUE(Load());
  const auto shader = [&](const TagPtr& tag) {
    return Scene->GetTagById(tag->Id)->Object().GetInChildren<Renderer>()->SharedMaterial()->Shader();
  };
  const TagPtr above = Create(1), below = Create(-1);
  const std::string own = shader(above);
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  const TagPtr later = Create(-2);
  EXPECT_EQ(shader(above), own);
  EXPECT_EQ(shader(below), "PitClipping");
  EXPECT_EQ(shader(later), "PitClipping");
  Scene->SetRenderMode(RenderMode::TransparentMode, true);
  for (const TagPtr& tag : {above, below, later, Create(-1)}) EXPECT_EQ(shader(tag), own);
}

TEST_F(SceneTagsTest, AResolvedTagDoesNotComeBackWithAnAnswerFromBefore) {
  ASSERT_TRUE(Load());
  const Guid id = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>()->TagModel->Id;
  const std::size_t count = Comments().size();
  Server.Fail({.Path = "/tags/" + ToText(id), .DelaySeconds = 0.5});
  Scene->RemoveTag(id);
  Run(Scene->Tags().Load(Placemarks->BeginLoad(Company->Slug, Company->TeamSlug, Site), Site));
  ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/tags/" + ToText(id)) == 1; }));
  Rig.Wait(0.4);
  EXPECT_EQ(Comments().size(), count - 1);
}

TEST_F(SceneTagsTest, ATagThatCouldNotBeResolvedIsBackInItsPlace) {
  ASSERT_TRUE(Load());
  const auto* tag = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
  const Guid id = tag->TagModel->Id;
  const Vector3 place = tag->Object().Position();
  Server.Fail({.Path = "/tags/" + ToText(id), .Status = 500, .Times = 1});
  for (const bool isResolved : {false, true}) {
    const int requests = Requested("/tags/" + ToText(id));
    Scene->RemoveTag(id);
    EXPECT_FALSE(Scene->GetTagById(id));
    ASSERT_TRUE(Rig.RunUntil([&] { return Requested("/tags/" + ToText(id)) > requests; }));
    Rig.Wait(0.4);
    const auto now = Scene->GetTagById(id);
    ASSERT_EQ(!now, isResolved);
    if (now) {
      EXPECT_LT(glm::distance(now->Object().Position(), place), 0.01f);
    }
  }
}

// Its card is still open. While a service is being updated, its gateway finds nothing at all.
TEST_F(SceneTagsTest, ATagThatHasLeftTheSceneIsResolvedOnlyOnceItIsOffTheRecord) {
  ASSERT_TRUE(Load());
  SceneObject::Create("Toasts")->Add<NotificationManager>();
  const TagPtr tag = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>()->TagModel;
  const auto isTold = [](std::string_view term) {
    return std::ranges::any_of(FindComponents<TextGraphic>(),
                               [&](const TextGraphic* text) { return text->Text() == Localise(term); });
  };
  Scene->RemoveTagFromScene(tag->Id);
  Server.Fail({.Path = "/api/", .Status = 404});
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(Rig.RunUntil([&] { return isTold("SystemMessages/tag_deletion_failed"); }, 5));
  EXPECT_FALSE(isTold("SystemMessages/tag_resolved_message"));
  Server.ClearFaults();
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(Rig.RunUntil([&] { return isTold("SystemMessages/tag_resolved_message"); }, 5));
}

TEST_F(SceneTagsTest, RemovingTellsHowItWent) {
  ASSERT_TRUE(Load());
  SceneObject::Create("Toasts")->Add<NotificationManager>();
  const auto* tag = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
  const Guid id = tag->TagModel->Id;
  const std::size_t count = Comments().size();
  Scene->RemoveTag(id);
  EXPECT_EQ(Comments().size(), count - 1);  // before the organisation has answered
  EXPECT_FALSE(Scene->GetTagById(id));
  Scene->RemoveTagFromScene(id);
  EXPECT_EQ(Rig.LogCount("already removed or hasn`t been added yet"), 1);
  EXPECT_EQ(Rig.LogCount("doesn`t exists"), 1);
  EXPECT_TRUE(Rig.RunUntil([&] { return Requested("/tags/" + ToText(id)) == 1; }));
  EXPECT_THROW(Scene->GetTagImage(static_cast<TagType>(9)), std::out_of_range);
}

}  // namespace
}  // namespace plom
