#include <thread>

#include "ConsoleController.h"
#include "DebugMenuController.h"
#include "PlomTest.h"
#include "Screens.h"
#include "TestAr.h"

namespace plom {
namespace {

struct DebugTest : PlomTest {
  DebugTest() { CurrentPhone().Ar = Ar; }
  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
};

TEST_F(DebugTest, MenuChangesCorrectorSettings) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  Rig.RunFrames(1);
  int changes = 0;
  const auto subscription = menu.CorrectorsDebugStateChanged.Subscribe([&] { ++changes; });
  const auto row = [&](const char* name) { return menu.Content->FindChild(name); };
  row("Position timing")->Get<OptionWithDialog>()->EnableDialog();
  menu.Dialog->Object().GetAllInChildren<DialogField>().at(4)->OnButtonClickDown();
  EXPECT_EQ(menu.GetCorrectorsDebugState()->PositionCorrectionTimingSeconds, 5);
  EXPECT_EQ(menu.GetCorrectorsDebugState()->HeightCorrectionTimingSeconds, 1);
  EXPECT_EQ(changes, 1);

  row("Position correction")->Get<Toggle>()->SetOn(false);
  EXPECT_FALSE(row("Position timing")->Get<Button>()->IsInteractable());
  EXPECT_TRUE(row("Height timing")->Get<Button>()->IsInteractable());
  row("Position correction")->Get<Toggle>()->SetOn(true);
  EXPECT_TRUE(row("Position timing")->Get<Button>()->IsInteractable());
  EXPECT_EQ(changes, 3);
}

TEST_F(DebugTest, MarksCurrentBearingLimit) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  menu.ShowBearingLimit(1);
  const auto marked = [&] {
    Rig.RunFrames(1);
    std::string names;
    for (const auto* button : menu.Content->FindChild("BearingLimits")->GetAllInChildren<Button>())
      if (button->Object().Get<ImageGraphic>()->Tint() == ACCENT_COLOUR) names += button->Object().Name() + " ";
    return names;
  };
  EXPECT_EQ(marked(), "1 ");
  menu.BearingAccuracyLimitDegreesRequested.AddListener(&menu, &DebugMenuController::ShowBearingLimit);
  menu.Content->FindChild("BearingLimits")->FindChild("5")->Get<Button>()->Click();
  EXPECT_EQ(marked(), "5 ");
}

TEST_F(DebugTest, ShowsWhyTrackingIsLost) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  Rig.RunFrames(1);
  const auto text = [&] { return menu.Content->FindChild("ArSession")->Get<TextGraphic>()->Text(); };
  EXPECT_EQ(text(), "None");
  Ar->Reason = ArNotTrackingReason::ExcessiveMotion;
  Ar->StateChanged.Invoke(Ar->TrackingState = ArTrackingState::Limited);
  EXPECT_EQ(text(), "ExcessiveMotion");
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
