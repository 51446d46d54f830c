// Tests what the user sees while building models are being loaded.
#include "BimLoadProgressManager.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "PlomTest.h"

namespace plom {
namespace {

// Drives a BimLoadProgressManager through progress trackers and reads the result from the objects
// on the canvas. The two listeners in the constructor play the part of the application: they
// answer the requests to show and hide the details by calling the manager back.
class BimProgressTest : public PlomTest {
 protected:
  BimProgressTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto notificationCanvas = SceneObject::Create("Notifications");
    UseScreenUnits(notificationCanvas->Add<Canvas>());
    BuildNotificationArea(AddRectangle(*notificationCanvas, "Area"));
    ProgressManager = &RoutineHost->Object().Add<BimLoadProgressManager>();
    ProgressManager->OnShowDetailsRequested.AddListener(RoutineHost.Get(),
                                                        [this] { ProgressManager->ShowProgressDetails(); });
    ProgressManager->OnHideDetailsRequested.AddListener(RoutineHost.Get(),
                                                        [this] { ProgressManager->HideProgressDetails(); });
  }
  BimDataProgressTrackerPtr StartLoad() {
    const auto progressTracker = std::make_shared<BimDataProgressTracker>(BimMessageHub);
    ProgressManager->SetupNewProgress(progressTracker);
    return progressTracker;
  }
  // The source's only node has the slug as its id, so tests use one string for the source, its
  // node and its row in the details.
  BimSourceProgressTrackerPtr AddSource(BimDataProgressTracker& progressTracker, const std::string& slug) {
    std::vector<BimNodeViewModel> nodes(1);
    nodes[0].CompositeId = slug;
    return progressTracker.CreateSourceTracker({.Slug = slug, .Type = BimSourceType::Bim360}, nodes);
  }
  static BimProgressDetailsController* FindDetailsPanel() { return FindComponent<BimProgressDetailsController>(); }
  // The details must be open and contain the source, because the result of FindObject is used
  // without a check.
  static std::string StateOfSource(const std::string& slug) {
    return FindObject(slug)->Get<BimDataSourceProgressController>()->StateText->Text();
  }

  const std::shared_ptr<MessageHub> BimMessageHub = std::make_shared<MessageHub>();
  Ref<BimLoadProgressManager> ProgressManager;
};

TEST_F(BimProgressTest, BarOpensDetailsOfEachSource) {
  const auto progressTracker = StartLoad();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // there is no bar until the load has a source
  const auto doorsSource = AddSource(*progressTracker, "doors"), wallsSource = AddSource(*progressTracker, "walls"),
             roofSource = AddSource(*progressTracker, "roof");
  progressTracker->CompleteSetup();
  Wait(0.7);
  ASSERT_NE(FindObject("BimProgressBar"), nullptr);
  EXPECT_EQ(FindDetailsPanel(), nullptr);
  FindObject("BimProgressBar")->Get<Button>()->Click();
  ASSERT_NE(FindDetailsPanel(), nullptr);
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);  // the bar is hidden while the details are open

  EXPECT_EQ(StateOfSource("doors"), "Downloading");
  doorsSource->TrackNodeLoadProgress("doors", 0.5f);
  EXPECT_EQ(FindObject("doors")->Get<BimDataSourceProgressController>()->ProgressImage->FillAmount(), 0.5f);
  // A complete download is not the end of a source: it is then prepared, and only ForceComplete
  // makes it "Done".
  doorsSource->TrackNodeLoadProgress("doors", 1);
  EXPECT_EQ(StateOfSource("doors"), "Preparing");
  doorsSource->ForceComplete("doors");
  EXPECT_EQ(StateOfSource("doors"), "Done");
  wallsSource->ReportIssue("walls");
  EXPECT_EQ(StateOfSource("walls"), "Some parts could not be loaded");
  FindObject("roof")->Get<BimDataSourceProgressController>()->CancelButton->Click();
  EXPECT_EQ(StateOfSource("roof"), "Cancelled");

  // The sources have ended in three ways: done, with an issue, and cancelled. All three count as
  // ended, so the load is complete.
  EXPECT_TRUE(progressTracker->IsCompleted());
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);
  ASSERT_NE(FindDetailsPanel(), nullptr);  // the details stay open, as the user may still read them
  FindDetailsPanel()->OnMenuHideRequest.Invoke();
  Wait(0.7);
  // The argument true includes hidden panels, so this proves that the panel is destroyed and not
  // just hidden.
  EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr);
}

// While the details are open, the application hides its other screens. OnHideDetailsRequested shows them again, also if
// the user opens the details just after the load has ended.
TEST_F(BimProgressTest, DestroysHiddenDetailsWhenLoadEnds) {
  int hideRequestCount = 0;
  ProgressManager->OnHideDetailsRequested.AddListener(RoutineHost.Get(), [&] { ++hideRequestCount; });
  // The first pass never opens the details. The second opens and hides them, which leaves a hidden
  // panel for the end of the load to remove.
  for (const bool wereDetailsOpened : {false, true}) {
    const auto progressTracker = StartLoad();
    const auto doorsSource = AddSource(*progressTracker, "doors");
    progressTracker->CompleteSetup();
    if (wereDetailsOpened) ProgressManager->ShowProgressDetails(), ProgressManager->HideProgressDetails();
    doorsSource->ForceComplete("doors");
    Wait(0.7);
    EXPECT_EQ(FindComponent<BimProgressDetailsController>(true), nullptr) << wereDetailsOpened;
  }
  // HideProgressDetails was called in the second pass, yet the count is 0: the method does not
  // raise the event itself.
  EXPECT_EQ(hideRequestCount, 0);
  ProgressManager->ShowProgressDetails();  // as if the user had tapped the bar just before the loading ended
  EXPECT_EQ(hideRequestCount, 1);
}

TEST_F(BimProgressTest, DetailsShowOnlyNewestLoad) {
  const auto firstLoad = StartLoad();
  const auto doorsSource = AddSource(*firstLoad, "doors");
  ProgressManager->ShowProgressDetails();
  // The details of the first load are open when the second one starts. There must still be one
  // panel, now with "walls" and without "doors".
  const auto secondLoad = StartLoad();
  AddSource(*secondLoad, "walls");
  Wait(0.7);
  EXPECT_TRUE(FindDetailsPanel() && FindDetailsPanel()->IsShown());
  EXPECT_EQ(FindComponents<BimProgressDetailsController>(true).size(), 1u);
  EXPECT_EQ(FindObject("doors"), nullptr);
  // The end of the replaced load must not remove the bar, which now belongs to the second load.
  firstLoad->CompleteSetup();
  doorsSource->ForceComplete("doors");
  ProgressManager->HideProgressDetails();
  Wait(0.7);
  EXPECT_NE(FindObject("BimProgressBar"), nullptr);  // the second load continues

  secondLoad->CancelLoad();
  const auto cachedLoad = StartLoad();
  const auto cachedSource = AddSource(*cachedLoad, "known");
  // The only source ends before CompleteSetup, as if all its data were stored on the phone. Such a
  // load must not show a bar.
  cachedSource->ForceComplete("known");
  cachedLoad->CompleteSetup();
  Wait(0.7);
  EXPECT_EQ(FindObject("BimProgressBar"), nullptr);
}

}  // namespace
}  // namespace plom
