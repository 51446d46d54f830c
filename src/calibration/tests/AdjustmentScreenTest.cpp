#include "AdjustmentCalibrationMenuController.h"
#include "CalibrationRig.h"

namespace plom {
namespace {

class AdjustmentScreenTest : public CalibrationTest {
 protected:
  void OpenMenu(MeasurementSystem system = MeasurementSystem::Metric) {
    Screen = Instantiate(BuildAdjustmentCalibrationScreen, "Adjustment");
    Menu = Screen->Get<AdjustmentCalibrationMenuController>();
    Menu->Initialize({.HeightValue = 170,
                      .DirectionValue = -40,
                      .VerticalDriftResolver = [this] { return Drift; },
                      .MeasureHeight = [this] { return Measured; },
                      .MeasurementSystem = system});
    const auto note = [this](const char* what) {
      return [this, what](float change) { Told.push_back(Format("{0} {1:F1}", what, change)); };
    };
    Menu->OnHeightAdjustmentDone.AddListener(&*Owner, note("height"));
    Menu->OnRotationAdjustmentDone.AddListener(&*Owner, note("direction"));
    Menu->OnAutoHeightButtonDoneEvent.AddListener(&*Owner, note("measured"));
    Menu->OnPositionAdjustmentDone.AddListener(&*Owner, [this](const Vector3& way) { Moved += way; });
    Menu->OnAdjusmentCalibrationMenuCloseReuested.AddListener(&*Owner, [this] { Told.emplace_back("close"); });
    Menu->OnConfirmed.AddListener(&*Owner, [this] { Told.emplace_back("all is right"); });
    Rig.RunFrames(3);
  }

  Ref<AdjustmentCalibrationMenuController> Menu;
  float Drift = 0;
  std::optional<float> Measured;
  std::vector<std::string> Told;
  Vector3 Moved{0};
};

TEST_F(AdjustmentScreenTest, TellsByHowMuchAValueChanges) {
  OpenMenu();
  EXPECT_TRUE(Told.empty());
  EXPECT_EQ(Menu->HeightLabel->Text(), "170CM");
  EXPECT_EQ(Menu->RotationLabel->Text(), "-40.0°");
  Menu->HeightSliderController->SetSliderValue(180);
  Menu->DirectionSliderController->SetSliderValue(-42.5f);
  Measured = 1.5f;
  Menu->OnAutoHeightAdjustButtonClicked();
  EXPECT_EQ(Menu->HeightLabel->Text(), "150CM");
  Menu->HeightSliderController->SetSliderValue(151);
  Measured.reset();  // no ground is seen any more: the height stays as it was set
  Location->SetUserHeight(1.6f);
  Menu->OnAutoHeightAdjustButtonClicked();
  EXPECT_EQ(Told,
            (std::vector<std::string>{"height 10.0", "direction -2.5", "measured 1.5", "height 1.0", "measured 1.6"}));
  EXPECT_EQ(Toasts->Texts.size(), 2u);
  EXPECT_NE(Toasts->Texts.front(), Toasts->Texts.back());
}

TEST_F(AdjustmentScreenTest, AFingerMovesTheSceneAndKeepsTheScreenOpen) {
  OpenMenu();
  for (int i = 0; i < 4; ++i) {
    Wait(6);
    Drag({200, 500}, {225, 550});
  }
  EXPECT_TRUE(Told.empty());
  EXPECT_TRUE(NearlyEqual(Moved, {0.4f, 0, 0.8f})) << Moved.x << " " << Moved.z;
  Wait(9);
  EXPECT_EQ(Told.at(0), "close");
}

// A centimetre of the scene is a quarter of a millimetre on the glass.
TEST_F(AdjustmentScreenTest, AShortStrokeCountsHoweverItIsMadeButNotATapThatStrays) {
  OpenMenu();
  LayOutNow(*Screen);
  const Vector2 scale = RectOf(Menu->DirectionSliderController->Object()).ScreenRectangle().Centre();
  const auto touch = [&](double before, double after) {
    Moved = Vector3(0);
    Told.clear();
    for (const Vector2& start : {Vector2(200, 500), scale}) {
      const Vector2 beside = start + Vector2(PixelsPerMillimetre(), 0);
      Rig.Press(start);
      Wait(before);
      Rig.MoveTo(beside);
      Wait(after);
      Rig.Lift(beside);
    }
  };
  touch(0.1, 0);
  EXPECT_EQ(Moved, Vector3(0));
  EXPECT_TRUE(Told.empty());
  for (const auto& [before, after] : {std::pair(0.5, 0.0), {0.05, 0.5}}) {
    touch(before, after);
    EXPECT_NEAR(Moved.x, 0.04f, 1e-3f) << before;
    EXPECT_EQ(Told.size(), 1u) << before;
  }
}

// The scene goes along with him then, and would be wrong by whatever he sets right.
TEST_F(AdjustmentScreenTest, WhileTrackingIsLostAllGoesBack) {
  OpenMenu();
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  Wait(0.2);
  Measured = 1.5f;
  const std::vector<std::function<void()>> ways{
      [&] { Menu->HeightSliderController->SetSliderValue(180); },
      [&] { Menu->DirectionSliderController->SetSliderValue(20); },
      [&] {
        Drag({200, 500}, {225, 550});
      },
      [&] { Menu->OnAutoHeightAdjustButtonClicked(); },
      [&] { Menu->OnFixVerticalDriftButtonClicked(); },
  };
  Menu->OnFixVerticalDriftRequested.AddListener(&*Owner, [this] { Told.emplace_back("mended"); });
  for (const auto& adjust : ways) {
    Toasts->Texts.clear();
    adjust();
    ASSERT_FALSE(Toasts->Texts.empty());
    EXPECT_EQ(Toasts->Texts.back(), Localise("SystemMessages/does_not_count_while_lost"));
  }
  EXPECT_TRUE(Told.empty());
  EXPECT_EQ(Moved, Vector3(0));
  EXPECT_EQ(Menu->HeightSliderController->SliderControl->Value, 170);
  EXPECT_EQ(Menu->DirectionSliderController->SliderControl->Value, -40);
  EXPECT_EQ(Menu->RotationLabel->Text(), "-40.0°");
}

TEST_F(AdjustmentScreenTest, ShowsHowFarTheSceneHasDrifted) {
  struct Case {
    float Drift;
    MeasurementSystem System;
    const char* Text;
    bool IsOffered;  // to mend it
  };
  for (const Case& test : std::vector<Case>{{0.04f, MeasurementSystem::Metric, " 0M", false},
                                            {0.32f, MeasurementSystem::Metric, "+0.3M", true},
                                            {-1.26f, MeasurementSystem::Metric, " -1.3M", true},
                                            {0.254f, MeasurementSystem::Imperial, "+10\"", true}}) {
    Drift = test.Drift;
    OpenMenu(test.System);
    Wait(0.2);
    EXPECT_EQ(Menu->VerticalDriftValueLabel->Text(), test.Text);
    EXPECT_EQ(Menu->DriftScaleController->FixElevationButton->IsActiveSelf(), test.IsOffered) << test.Text;
    DestroyNow(Screen);
  }
}

}  // namespace
}  // namespace plom
