/*
 * Tests the support menu and the log console through their widgets: the tests click rows, dialog
 * choices and buttons, then check the settings, the shown text or the colours. The menu tests need
 * a frame after opening, because the menu creates its rows in its first frame. TestAr stands in
 * for the phone's AR session, so a test can set the tracking state itself.
 */
#include <thread>

#include "ConsoleController.h"
#include "DebugMenuController.h"
#include "PlomTest.h"
#include "Screens.h"
#include "TestAr.h"

namespace plom {
namespace {

struct DebugTest : PlomTest {
  // The member Ar is initialised before this body runs, although it is declared below. The session
  // must be in place before the menu's first frame, which reads it.
  DebugTest() { CurrentPhone().Ar = Ar; }
  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
};

TEST_F(DebugTest, MenuChangesCorrectorSettings) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  Rig.RunFrames(1);
  int settingsChangeCount = 0;
  const auto subscription = menu.CorrectorsDebugStateChanged.Subscribe([&] { ++settingsChangeCount; });
  const auto findRow = [&](const char* name) { return menu.Content->FindChild(name); };
  findRow("Position timing")->Get<OptionWithDialog>()->EnableDialog();
  // Field 4 is the fifth timing choice, 5 s.
  menu.Dialog->Object().GetAllInChildren<DialogField>().at(4)->OnButtonClickDown();
  EXPECT_EQ(menu.GetCorrectorsDebugState()->PositionCorrectionTimingSeconds, 5);
  // The height row has a time of its own, which must not follow the position row.
  EXPECT_EQ(menu.GetCorrectorsDebugState()->HeightCorrectionTimingSeconds, 1);
  EXPECT_EQ(settingsChangeCount, 1);

  findRow("Position correction")->Get<Toggle>()->SetOn(false);
  EXPECT_FALSE(findRow("Position timing")->Get<Button>()->IsInteractable());
  EXPECT_TRUE(findRow("Height timing")->Get<Button>()->IsInteractable());
  findRow("Position correction")->Get<Toggle>()->SetOn(true);
  EXPECT_TRUE(findRow("Position timing")->Get<Button>()->IsInteractable());
  // One change came from the timing choice and two from switching the toggle off and on. Disabling
  // the dependent rows must not count as a change.
  EXPECT_EQ(settingsChangeCount, 3);
}

TEST_F(DebugTest, HighlightsButtonOfSelectedBearingLimit) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  // No frame has run yet, so this call only stores the limit. The buttons appear, already marked,
  // in the frame that markedLimits runs.
  menu.MarkBearingLimit(1);
  const auto markedLimits = [&] {
    Rig.RunFrames(1);
    std::string limitNames;
    for (const auto* button : menu.Content->FindChild("BearingLimits")->GetAllInChildren<Button>())
      if (button->Object().Get<ImageGraphic>()->Tint() == ACCENT_COLOUR) limitNames += button->Object().Name() + " ";
    return limitNames;
  };
  EXPECT_EQ(markedLimits(), "1 ");
  // Without this listener, the click would only raise the request and "1" would stay marked.
  menu.BearingAccuracyLimitDegreesRequested.AddListener(&menu, &DebugMenuController::MarkBearingLimit);
  menu.Content->FindChild("BearingLimits")->FindChild("5")->Get<Button>()->Click();
  EXPECT_EQ(markedLimits(), "5 ");
}

TEST_F(DebugTest, ShowsWhyTrackingIsLost) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  Rig.RunFrames(1);
  const auto shownTrackingLossReason = [&] { return menu.Content->FindChild("ArSession")->Get<TextGraphic>()->Text(); };
  EXPECT_EQ(shownTrackingLossReason(), "None");
  // Set before the event, because the menu reads the reason from the session while it handles the
  // event.
  Ar->TrackingLossReason = ArNotTrackingReason::ExcessiveMotion;
  Ar->StateChanged.Invoke(Ar->TrackingState = ArTrackingState::Limited);
  EXPECT_EQ(shownTrackingLossReason(), "ExcessiveMotion");
}

TEST_F(DebugTest, ConsoleShowsNewestLinesOfAllThreads) {
  auto& console = OpenScreen<ConsoleController>(&BuildConsole, "Console");
  console.Hide();
  for (int i = 1; i <= 24; ++i) WriteLog(LogKind::Warning, "line " + std::to_string(i));
  std::thread([] { WriteLog(LogKind::Info, "line 25"); }).join();
  console.Show();
  Rig.RunFrames(1);
  EXPECT_TRUE(console.Text->Text().starts_with("\nWarning: line 5\n"));
  EXPECT_TRUE(console.Text->Text().ends_with("\nLog: line 25"));
}

}  // namespace
}  // namespace plom
