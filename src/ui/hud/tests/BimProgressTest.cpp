// What the user sees of models that load.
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
    Progress = &Owner->Object().Add<BimLoadProgressManager>();
    Progress->OnShowDetailsRequested.AddListener(Owner.Get(), [this] { Progress->ShowProgressDetails(); });
    Progress->OnHideDetailsRequested.AddListener(Owner.Get(), [this] { Progress->HideProgressDetails(); });
  }
  BimDataProgressTrackerPtr Begin() {
    const auto tracker = std::make_shared<BimDataProgressTracker>(Hub);
    Progress->SetupNewProgress(tracker);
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
  Ref<BimLoadProgressManager> Progress;
};

TEST_F(BimProgressTest, ABarLeadsToARowForEachSource) {
  const auto tracker = Begin();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // nothing to load yet
  const auto doors = AddSource(*tracker, "doors"), walls = AddSource(*tracker, "walls"),
             roof = AddSource(*tracker, "roof");
  tracker->CompleteSetup();
  Wait(0.7);
  ASSERT_NE(FindObject("BimProgressBar"), nullptr);
  EXPECT_EQ(Details(), nullptr);
  FindObject("BimProgressBar")->Get<Button>()->Click();
  ASSERT_NE(Details(), nullptr);
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // it would cover the details of a lying phone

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
  ASSERT_NE(Details(), nullptr);  // the user still reads it
  Details()->OnMenuHideRequest.Invoke();
  Wait(0.7);
  EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr);
}

// Others clear the screen for the details and wait until they are told that it is free again.
TEST_F(BimProgressTest, DetailsThatAreHiddenGoWithTheLoad) {
  int closed = 0;
  Progress->OnHideDetailsRequested.AddListener(Owner.Get(), [&] { ++closed; });
  for (const bool wereRead : {false, true}) {
    const auto tracker = Begin();
    const auto doors = AddSource(*tracker, "doors");
    tracker->CompleteSetup();
    if (wereRead) Progress->ShowProgressDetails(), Progress->HideProgressDetails();
    doors->ForceComplete("doors");
    Wait(0.7);
    EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr) << wereRead;
  }
  EXPECT_EQ(closed, 0);
  Progress->ShowProgressDetails();  // the tap came just before the end
  EXPECT_EQ(closed, 1);
}

TEST_F(BimProgressTest, ANewLoadTakesThePlaceOfAnOldOne) {
  const auto old = Begin();
  const auto doors = AddSource(*old, "doors");
  Progress->ShowProgressDetails();
  const auto next = Begin();
  AddSource(*next, "walls");
  Wait(0.7);
  EXPECT_TRUE(Details() && Details()->IsShown());
  EXPECT_EQ(FindComponents<BimProgressDetailsController>(true).size(), 1u);
  EXPECT_EQ(FindObject("doors"), nullptr);
  old->CompleteSetup();
  doors->ForceComplete("doors");
  Progress->HideProgressDetails();
  Wait(0.7);
  EXPECT_NE(FindObject("BimProgressBar"), nullptr);  // the new load goes on

  next->CancelLoad();
  const auto quick = Begin();
  const auto known = AddSource(*quick, "known");
  known->ForceComplete("known");
  quick->CompleteSetup();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);
}

}  // namespace
}  // namespace plom
