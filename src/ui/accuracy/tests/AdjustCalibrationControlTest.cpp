/*
 * Sets the accuracy state by hand and checks that the control shows the matching icon, and then
 * taps the control and counts the requests.
 */
#include "AdjustCalibrationControlController.h"
#include "PlomTest.h"
#include "Widgets.h"

namespace plom {
namespace {

struct AdjustCalibrationControlTest : PlomTest {};

// Also tests that a tap requests to adjust the calibration.
TEST_F(AdjustCalibrationControlTest, ShowsIconOfPositionAccuracy) {
  auto& accuracyManager = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracyManager.SetEnabled(false);  // otherwise, the manager would replace the states that the test sets
  accuracyManager.SetPositionState(AccuracyState::WarningAccuracy);
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& control = AddAdjustCalibrationControl(*canvas);
  const auto visibleIcons = [&] {
    // The control gets one frame to take over the new state before the icons are read.
    Rig.RunFrames(1);
    return std::vector{control.NormalIndicator->IsActive(), control.WarningIndicator->IsActive(),
                       control.ErrorIndicator->IsActive()};
  };
  EXPECT_EQ(visibleIcons(), (std::vector{false, true, false}));
  accuracyManager.SetPositionState(AccuracyState::ErrorAccuracy);
  EXPECT_EQ(visibleIcons(), (std::vector{false, false, true}));
  // This state has no icon of its own, so the icon of the previous state must disappear too.
  accuracyManager.SetPositionState(AccuracyState::Undetectable);
  EXPECT_EQ(visibleIcons(), (std::vector{false, false, false}));

  int adjustmentRequestCount = 0;
  // The subscription is kept in a variable so that it lasts until the tap.
  const auto subscription = control.OnAdjustCalibrationRequested.Subscribe([&] { ++adjustmentRequestCount; });
  Rig.Tap(RectOf(control.Object()).ScreenRectangle().Centre());
  EXPECT_EQ(adjustmentRequestCount, 1);
}

}  // namespace
}  // namespace plom
