#include <thread>

#include "ArSession.h"
#include "ConsoleController.h"
#include "DebugMenuController.h"
#include "Phone.h"
#include "RoomTest.h"
#include "Screens.h"

namespace plom {
namespace {

struct TestAr : IArSession {
  void Start() override {}
  void Stop() override {}
  void Reset() override {}
  ArTrackingState State() const override { return ArTrackingState::Tracking; }
  Pose CameraPose() const override { return {}; }
  glm::mat4 CameraProjection(float, float, float) const override { return glm::mat4(1); }
  void SetPlaneDetection(bool) override {}
  void SetMeshing(bool) override {}
  std::vector<ArPlane> Planes() const override { return {}; }
  std::vector<ArPointCloud> PointClouds() const override { return {}; }
  std::vector<ArMeshChunk> Meshes() const override { return {}; }
  std::vector<ArHit> CastRay(const glm::vec3&, const glm::vec3&) const override { return {}; }
};

struct DebugTest : RoomTest {
  DebugTest() { CurrentPhone().Ar = std::make_shared<TestAr>(); }
};

TEST_F(DebugTest, CorrectionsAreTunedWhileTheyRun) {
  auto& menu = OpenScreen<DebugMenuController>(&BuildDebugMenu, "Debug");
  Rig.RunFrames(1);
  int changes = 0;
  const auto listening = menu.CorrectorsDebugStateChanged.Subscribe([&] { ++changes; });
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

TEST_F(DebugTest, TheConsoleShowsTheNewestLinesOfAllThreads) {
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
