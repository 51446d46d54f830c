#include "AdjustCalibrationControlController.h"
#include "PlomTest.h"
#include "Widgets.h"

namespace plom {
namespace {

struct AdjustCalibrationControlTest : PlomTest {};

TEST_F(AdjustCalibrationControlTest, ShowsCurrentAccuracy) {
  auto& accuracy = SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>();
  accuracy.SetEnabled(false);  // otherwise, the component would change the state itself
  accuracy.SetPositionState(AccuracyState::WarningAccuracy);
  const auto canvas = SceneObject::Create("Canvas");
  canvas->Add<Canvas>();
  auto& control = AddAdjustCalibrationControl(*canvas);
  const auto visibleIcons = [&] {
    Rig.RunFrames(1);
    return std::vector{control.NormalIndicator->IsActive(), control.WarningIndicator->IsActive(),
                       control.ErrorIndicator->IsActive()};
  };
  EXPECT_EQ(visibleIcons(), (std::vector{false, true, false}));
  accuracy.SetPositionState(AccuracyState::ErrorAccuracy);
  EXPECT_EQ(visibleIcons(), (std::vector{false, false, true}));
  accuracy.SetPositionState(AccuracyState::Undetectable);
  EXPECT_EQ(visibleIcons(), (std::vector{false, false, false}));

  int requests = 0;
  const auto subscription = control.OnAdjustCalibrationRequested.Subscribe([&] { ++requests; });
  Rig.Tap(RectOf(control.Object()).ScreenRectangle().Centre());
  EXPECT_EQ(requests, 1);
}

}  // namespace
}  // namespace plom
