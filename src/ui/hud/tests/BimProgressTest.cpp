// Tests what the user sees while building models are loaded.
#include "BimLoadProgressManager.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "PlomTest.h"

namespace plom {
namespace {

class BimProgressTest : public PlomTest {
 protected:
  BimProgressTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto toasts = SceneObject::Create("Notifications");
    UseScreenUnits(toasts->Add<Canvas>());
    BuildNotificationArea(AddRectangle(*toasts, "Area"));
    Manager = &Owner->Object().Add<BimLoadProgressManager>();
    Manager->OnShowDetailsRequested.AddListener(Owner.Get(), [this] { Manager->ShowProgressDetails(); });
    Manager->OnHideDetailsRequested.AddListener(Owner.Get(), [this] { Manager->HideProgressDetails(); });
  }
  BimDataProgressTrackerPtr StartLoad() {
    const auto tracker = std::make_shared<BimDataProgressTracker>(Hub);
    Manager->SetupNewProgress(tracker);
    return tracker;
  }
  BimSourceProgressTrackerPtr AddSource(BimDataProgressTracker& tracker, const std::string& slug) {
    std::vector<BimNodeViewModel> nodes(1);
    nodes[0].CompositeId = slug;
    return tracker.CreateSourceTracker({.Slug = slug, .Type = BimSourceType::Bim360}, nodes);
  }
  static BimProgressDetailsController* Details() { return FindComponent<BimProgressDetailsController>(); }
  static std::string StateOf(const std::string& slug) {
    return FindObject(slug)->Get<BimDataSourceProgressController>()->StateText->Text();
  }

  const std::shared_ptr<MessageHub> Hub = std::make_shared<MessageHub>();
  Ref<BimLoadProgressManager> Manager;
};

TEST_F(BimProgressTest, BarOpensDetailsOfEachSource) {
  const auto tracker = StartLoad();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // there is no bar until the load has a source
  const auto doors = AddSource(*tracker, "doors"), walls = AddSource(*tracker, "walls"),
             roof = AddSource(*tracker, "roof");
  tracker->CompleteSetup();
  Wait(0.7);
  ASSERT_NE(FindObject("BimProgressBar"), nullptr);
  EXPECT_EQ(Details(), nullptr);
  FindObject("BimProgressBar")->Get<Button>()->Click();
  ASSERT_NE(Details(), nullptr);
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // in landscape, it would cover the details

  EXPECT_EQ(StateOf("doors"), "Downloading");
  doors->TrackNodeLoadProgress("doors", 0.5f);
  EXPECT_EQ(FindObject("doors")->Get<BimDataSourceProgressController>()->ProgressImage->FillAmount(), 0.5f);
  doors->TrackNodeLoadProgress("doors", 1);
  EXPECT_EQ(StateOf("doors"), "Preparing");
  doors->ForceComplete("doors");
  EXPECT_EQ(StateOf("doors"), "Done");
  walls->ReportIssue("walls");
  EXPECT_EQ(StateOf("walls"), "Some parts could not be loaded");
  FindObject("roof")->Get<BimDataSourceProgressController>()->IconButton->Click();
  EXPECT_EQ(StateOf("roof"), "Cancelled");

  EXPECT_TRUE(tracker->IsCompleted());
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);
  ASSERT_NE(Details(), nullptr);  // the details stay open, as the user may still read them
  Details()->OnMenuHideRequest.Invoke();
  Wait(0.7);
  EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr);
}

// While the details are open, the other screens are closed. They open again only after OnHideDetailsRequested.
TEST_F(BimProgressTest, DestroysHiddenDetailsAfterLoading) {
  int closed = 0;
  Manager->OnHideDetailsRequested.AddListener(Owner.Get(), [&] { ++closed; });
  for (const bool wereOpened : {false, true}) {
    const auto tracker = StartLoad();
    const auto doors = AddSource(*tracker, "doors");
    tracker->CompleteSetup();
    if (wereOpened) Manager->ShowProgressDetails(), Manager->HideProgressDetails();
    doors->ForceComplete("doors");
    Wait(0.7);
    EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr) << wereOpened;
  }
  EXPECT_EQ(closed, 0);
  Manager->ShowProgressDetails();  // as if the user had tapped the bar just before the loading ended
  EXPECT_EQ(closed, 1);
}

TEST_F(BimProgressTest, DetailsShowOnlyNewestLoad) {
  const auto oldLoad = StartLoad();
  const auto doors = AddSource(*oldLoad, "doors");
  Manager->ShowProgressDetails();
  const auto newLoad = StartLoad();
  AddSource(*newLoad, "walls");
  Wait(0.7);
  EXPECT_TRUE(Details() && Details()->IsShown());
  EXPECT_EQ(FindComponents<BimProgressDetailsController>(true).size(), 1u);
  EXPECT_EQ(FindObject("doors"), nullptr);
  oldLoad->CompleteSetup();
  doors->ForceComplete("doors");
  Manager->HideProgressDetails();
  Wait(0.7);
  EXPECT_NE(FindObject("BimProgressBar"), nullptr);  // the new load continues

  newLoad->CancelLoad();
  const auto cachedLoad = StartLoad();
  const auto cached = AddSource(*cachedLoad, "known");
  cached->ForceComplete("known");
  cachedLoad->CompleteSetup();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);
}

}  // namespace
}  // namespace plom
