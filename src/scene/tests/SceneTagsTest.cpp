/*
 * Checks tag markers against a demo server: how they are loaded, placed, drawn and deleted. Each
 * test first loads the scene, then finds markers through the scene's tag container or by id.
 * Faults added to the server make chosen requests fail or wait, and request counts show what was
 * sent. Tests that delete a tag keep its id or record beforehand, because the marker goes away at
 * once.
 */
#include "Graphics2d.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Renderer.h"
#include "SceneRig.h"

namespace plom {
namespace {

class SceneTagsTest : public SceneTest {
 protected:
  static TagPtr CreateTagRecord(TagType type = TagType::Comment) {
    const auto tag = std::make_shared<TagViewModel>();
    tag->Id = Guid::New();
    tag->Type = type;
    return tag;
  }
  TagPtr CreateTagAtSite(double metresAboveGround) {
    const TagPtr tag = CreateTagRecord();
    Scene->CreateTag(tag, GeoCoordinate(Site.Latitude, Site.Longitude, metresAboveGround), Site);
    return tag;
  }
  // Sorts the comments, so that lists compare equal whatever the order of the markers. A doubled
  // marker makes the list longer.
  std::vector<std::string> TagComments() const {
    std::vector<std::string> comments;
    for (const auto* tag : Scene->GetTagsRootContainer().GetAllInChildren<TagPreviewController>(true))
      comments.push_back(tag->TagModel->Comment);
    std::ranges::sort(comments);
    return comments;
  }
  // Measures from the landscape as it is at the time of the call, at the tag's own place.
  float HeightAboveShownGround(const Guid& id) const {
    const Vector3 position = Scene->GetTagById(id)->Object().Position();
    return position.y - Scene->GetLandscape().GetSurfacePoint(position).y;
  }
};

TEST_F(SceneTagsTest, EachTagHasOnlyOneMarker) {
  ASSERT_TRUE(Load());
  const std::vector<std::string> loadedComments = TagComments();
  ASSERT_EQ(loadedComments.size(), 4u);
  // The cases build on each other: the first leaves the camera 50 m away, and the second starts
  // there and goes back.
  const struct {
    const char* Name;
    std::function<void()> Action;
  } cases[]{{"the user walks on",
             [&] {
               CameraObject->SetPosition({50, 0, 0});
             }},
            {"the scene is loaded again",
             [&] {
               CameraObject->SetPosition({});
               EXPECT_TRUE(Load());
             }},
            {"a tag is created again", [&] {
               const auto* marker = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
               // Holds the record itself, since the call below may replace the marker it came
               // from.
               const TagPtr record = marker->TagModel;
               Scene->CreateTag(record, record->GeoLocation.ToGeoCoordinate(), Site);
             }}};
  for (const auto& [caseName, action] : cases) {
    action();
    Rig.Wait(3);
    EXPECT_EQ(TagComments(), loadedComments) << caseName;
  }
}

TEST_F(SceneTagsTest, RetriesFailedTagRequest) {
  // Two failures and one success give the three requests counted below: one during the load, one
  // after 10 s and one after 30 s. The load itself still succeeds, without tags.
  Server.AddFault({.Path = "/tags/inradius", .Status = 500, .Times = 2});
  ASSERT_TRUE(Load());
  EXPECT_EQ(TagComments().size(), 0u);
  Rig.Wait(35);  // retries after 10 s, then after 20 s
  EXPECT_EQ(TagComments().size(), 4u);
  EXPECT_EQ(RequestCount("/tags/inradius"), 3);
}

TEST_F(SceneTagsTest, TogglingReliefKeepsTagHeightAboveGround) {
  ASSERT_TRUE(Load());
  const TagPtr tag = CreateTagAtSite(1.5);
  // The first pass measures in the initial landscape mode, the second in the other one.
  for (int i = 0; i < 2; ++i) {
    EXPECT_NEAR(HeightAboveShownGround(tag->Id), 1.5f, 1e-3f);
    Scene->ToggleLandscapeMode();
  }
}

TEST_F(SceneTagsTest, PitClipsOnlyUndergroundTags) {
  ASSERT_TRUE(Load());
  const auto shaderOf = [&](const TagPtr& tag) {
    return Scene->GetTagById(tag->Id)->Object().GetInChildren<Renderer>()->SharedMaterial()->Shader();
  };
  const TagPtr tagAboveGround = CreateTagAtSite(1), tagBelowGround = CreateTagAtSite(-1);
  const std::string defaultShader = shaderOf(tagAboveGround);
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  // Created while the mode is already on, because new tags must take it over too.
  const TagPtr laterTag = CreateTagAtSite(-2);
  EXPECT_EQ(shaderOf(tagAboveGround), defaultShader);
  EXPECT_EQ(shaderOf(tagBelowGround), "PitClipping");
  EXPECT_EQ(shaderOf(laterTag), "PitClipping");
  Scene->SetRenderMode(RenderMode::TransparentMode, true);
  // The last tag is created here, after the mode has been left, so it must have the default shader
  // although it is underground.
  for (const TagPtr& tag : {tagAboveGround, tagBelowGround, laterTag, CreateTagAtSite(-1)})
    EXPECT_EQ(shaderOf(tag), defaultShader);
}

// A load that runs before the server has deleted the tag adds its marker again.
TEST_F(SceneTagsTest, DeletionAlsoRemovesReloadedTag) {
  ASSERT_TRUE(Load());
  const Guid tagId = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>()->TagModel->Id;
  const std::size_t tagCount = TagComments().size();
  // Holds back the deletion, so that the load below can still receive the tag.
  Server.AddFault({.Path = "/tags/" + ToText(tagId), .DelaySeconds = 0.5});
  Scene->RemoveTag(tagId);
  Run(Scene->Tags().Load(Placemarks->BeginLoad(Company->Slug, Company->TeamSlug, Site), Site));
  ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/tags/" + ToText(tagId)) == 1; }));
  Rig.Wait(0.4);
  EXPECT_EQ(TagComments().size(), tagCount - 1);
}

TEST_F(SceneTagsTest, RestoresTagIfDeletionFails) {
  ASSERT_TRUE(Load());
  const auto* originalMarker = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
  const Guid tagId = originalMarker->TagModel->Id;
  const Vector3 markerPosition = originalMarker->Object().Position();
  Server.AddFault({.Path = "/tags/" + ToText(tagId), .Status = 500, .Times = 1});
  // The fault applies once, so the first pass gets status 500 and the second succeeds. In both
  // passes the marker vanishes at once; after the response it is back in the first pass and stays
  // away in the second.
  for (const bool doesRemovalSucceed : {false, true}) {
    // Read before the removal, so that the wait below ends with this pass's request and not with
    // an earlier one.
    const int requestCount = RequestCount("/tags/" + ToText(tagId));
    Scene->RemoveTag(tagId);
    EXPECT_FALSE(Scene->GetTagById(tagId));
    ASSERT_TRUE(Rig.RunUntil([&] { return RequestCount("/tags/" + ToText(tagId)) > requestCount; }));
    Rig.Wait(0.4);
    const auto marker = Scene->GetTagById(tagId);
    ASSERT_EQ(!marker, doesRemovalSucceed);
    if (marker) {
      EXPECT_LT(glm::distance(marker->Object().Position(), markerPosition), 0.01f);
    }
  }
}

// During an update of the service, the server may return 404 for all requests. This must not be reported as a deleted
// tag.
TEST_F(SceneTagsTest, ReportsSuccessOnlyIfTagIsDeleted) {
  ASSERT_TRUE(Load());
  SceneObject::Create("Toasts")->Add<NotificationManager>();
  const TagPtr tag = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>()->TagModel;
  // Compares whole texts with the localised term, so the test does not depend on the language.
  const auto isMessageShown = [](std::string_view term) {
    return std::ranges::any_of(FindComponents<TextGraphic>(),
                               [&](const TextGraphic* text) { return text->Text() == Localise(term); });
  };
  // Removes just the marker. RemoveTag must still ask the server to delete the tag when no marker
  // is left.
  Scene->RemoveTagFromScene(tag->Id);
  Server.AddFault({.Path = "/api/", .Status = 404});
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(Rig.RunUntil([&] { return isMessageShown("SystemMessages/tag_deletion_failed"); }, 5));
  EXPECT_FALSE(isMessageShown("SystemMessages/tag_resolved_message"));
  Server.ClearFaults();
  Scene->RemoveTag(tag->Id);
  EXPECT_TRUE(Rig.RunUntil([&] { return isMessageShown("SystemMessages/tag_resolved_message"); }, 5));
}

TEST_F(SceneTagsTest, DeletionRemovesMarkerBeforeServerResponds) {
  ASSERT_TRUE(Load());
  SceneObject::Create("Toasts")->Add<NotificationManager>();
  const auto* marker = Scene->GetTagsRootContainer().GetInChildren<TagPreviewController>();
  const Guid tagId = marker->TagModel->Id;
  const std::size_t tagCount = TagComments().size();
  Scene->RemoveTag(tagId);
  EXPECT_EQ(TagComments().size(), tagCount - 1);  // the marker is removed before the server has responded
  EXPECT_FALSE(Scene->GetTagById(tagId));
  // Removing a tag that is already gone writes to the log and does not fail.
  Scene->RemoveTagFromScene(tagId);
  EXPECT_EQ(Rig.LogCount("already removed or hasn`t been added yet"), 1);
  EXPECT_EQ(Rig.LogCount("doesn`t exists"), 1);
  EXPECT_TRUE(Rig.RunUntil([&] { return RequestCount("/tags/" + ToText(tagId)) == 1; }));
  EXPECT_THROW(Scene->GetTagImage(static_cast<TagType>(9)), std::out_of_range);
}

}  // namespace
}  // namespace plom
