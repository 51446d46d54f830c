#include "AdjustmentCalibrationMenuController.h"
#include "CalibrationRig.h"

namespace plom {
namespace {

class AdjustmentScreenTest : public CalibrationTest {
 protected:
  void OpenAdjustmentScreen(MeasurementSystem system = MeasurementSystem::Metric) {
    Screen = Instantiate(BuildAdjustmentCalibrationScreen, "Adjustment");
    Menu = Screen->Get<AdjustmentCalibrationMenuController>();
    Menu->Initialize({.CameraHeightCentimetres = 170,
                      .SceneRotationDegrees = -40,
                      .VerticalDriftResolver = [this] { return Drift; },
                      .MeasurePhoneHeight = [this] { return MeasuredHeight; },
                      .MeasurementSystem = system});
    const auto createEventReporter = [this](const char* eventName) {
      return [this, eventName](float change) { ReportedEvents.push_back(Format("{0} {1:F1}", eventName, change)); };
    };
    Menu->OnHeightAdjustmentDone.AddListener(&*RoutineHost, createEventReporter("height"));
    Menu->OnRotationAdjustmentDone.AddListener(&*RoutineHost, createEventReporter("direction"));
    Menu->OnAutoHeightButtonDoneEvent.AddListener(&*RoutineHost, createEventReporter("measured"));
    Menu->OnPositionAdjustmentDone.AddListener(&*RoutineHost,
                                               [this](const Vector3& offset) { TotalSceneMovement += offset; });
    Menu->OnAdjusmentCalibrationMenuCloseReuested.AddListener(&*RoutineHost,
                                                              [this] { ReportedEvents.emplace_back("close"); });
    Menu->OnConfirmed.AddListener(&*RoutineHost, [this] { ReportedEvents.emplace_back("confirmed"); });
    Rig.RunFrames(3);
  }

  Ref<AdjustmentCalibrationMenuController> Menu;
  float Drift = 0;
  std::optional<float> MeasuredHeight;
  std::vector<std::string> ReportedEvents;
  Vector3 TotalSceneMovement{0};
};

TEST_F(AdjustmentScreenTest, ReportsChangesOfHeightAndDirection) {
  OpenAdjustmentScreen();
  EXPECT_TRUE(ReportedEvents.empty());
  EXPECT_EQ(Menu->HeightLabel->Text(), "170CM");
  EXPECT_EQ(Menu->RotationLabel->Text(), "-40.0°");
  Menu->HeightSliderController->SetSliderValue(180);
  Menu->DirectionSliderController->SetSliderValue(-42.5f);
  MeasuredHeight = 1.5f;
  Menu->OnAutoHeightAdjustButtonClicked();
  EXPECT_EQ(Menu->HeightLabel->Text(), "150CM");
  Menu->HeightSliderController->SetSliderValue(151);
  MeasuredHeight.reset();  // the ground is not found, so the user's stored height is used
  Location->SetUserHeight(1.6f);
  Menu->OnAutoHeightAdjustButtonClicked();
  EXPECT_EQ(ReportedEvents,
            (std::vector<std::string>{"height 10.0", "direction -2.5", "measured 1.5", "height 1.0", "measured 1.6"}));
  EXPECT_EQ(Toasts->Texts.size(), 2u);
  EXPECT_NE(Toasts->Texts.front(), Toasts->Texts.back());
}

TEST_F(AdjustmentScreenTest, DragMovesSceneAndDelaysClosing) {
  OpenAdjustmentScreen();
  for (int i = 0; i < 4; ++i) {
    Wait(6);
    Drag({200, 500}, {225, 550});
  }
  EXPECT_TRUE(ReportedEvents.empty());
  EXPECT_TRUE(NearlyEqual(TotalSceneMovement, {0.4f, 0, 0.8f})) << TotalSceneMovement.x << " " << TotalSceneMovement.z;
  Wait(9);
  EXPECT_EQ(ReportedEvents.at(0), "close");
}

// A drag by a quarter of a millimetre moves the scene by one centimetre. A tap must not move it.
TEST_F(AdjustmentScreenTest, ShortDragsChangeSceneButTapsDoNot) {
  OpenAdjustmentScreen();
  LayOutNow(*Screen);
  const Vector2 sliderCentre = RectOf(Menu->DirectionSliderController->Object()).ScreenRectangle().Centre();
  const auto dragOneMillimetre = [&](double secondsBeforeMove, double secondsAfterMove) {
    TotalSceneMovement = Vector3(0);
    ReportedEvents.clear();
    for (const Vector2& dragStart : {Vector2(200, 500), sliderCentre}) {
      const Vector2 dragEnd = dragStart + Vector2(PixelsPerMillimetre(), 0);
      Rig.Press(dragStart);
      Wait(secondsBeforeMove);
      Rig.MoveTo(dragEnd);
      Wait(secondsAfterMove);
      Rig.Release(dragEnd);
    }
  };
  dragOneMillimetre(0.1, 0);
  EXPECT_EQ(TotalSceneMovement, Vector3(0));
  EXPECT_TRUE(ReportedEvents.empty());
  for (const auto& [secondsBeforeMove, secondsAfterMove] : {std::pair(0.5, 0.0), {0.05, 0.5}}) {
    dragOneMillimetre(secondsBeforeMove, secondsAfterMove);
    EXPECT_NEAR(TotalSceneMovement.x, 0.04f, 1e-3f) << secondsBeforeMove;
    EXPECT_EQ(ReportedEvents.size(), 1u) << secondsBeforeMove;
  }
}

// While tracking is lost, the scene moves with the user. A correction would be wrong later, so it is ignored.
TEST_F(AdjustmentScreenTest, IgnoresUserCorrectionsWhileTrackingIsLost) {
  OpenAdjustmentScreen();
  dynamic_cast<TestAr&>(*CurrentPhone().Ar).TrackingState = ArTrackingState::Limited;
  Wait(0.2);
  MeasuredHeight = 1.5f;
  const std::vector<std::function<void()>> corrections{
      [&] { Menu->HeightSliderController->SetSliderValue(180); },
      [&] { Menu->DirectionSliderController->SetSliderValue(20); },
      [&] {
        Drag({200, 500}, {225, 550});
      },
      [&] { Menu->OnAutoHeightAdjustButtonClicked(); },
      [&] { Menu->OnFixVerticalDriftButtonClicked(); },
  };
  Menu->OnFixVerticalDriftRequested.AddListener(&*RoutineHost,
                                                [this] { ReportedEvents.emplace_back("drift corrected"); });
  for (const auto& correction : corrections) {
    Toasts->Texts.clear();
    correction();
    ASSERT_FALSE(Toasts->Texts.empty());
    EXPECT_EQ(Toasts->Texts.back(), Localise("SystemMessages/does_not_count_while_lost"));
  }
  EXPECT_TRUE(ReportedEvents.empty());
  EXPECT_EQ(TotalSceneMovement, Vector3(0));
  EXPECT_EQ(Menu->HeightSliderController->SliderControl->Value, 170);
  EXPECT_EQ(Menu->DirectionSliderController->SliderControl->Value, -40);
  EXPECT_EQ(Menu->RotationLabel->Text(), "-40.0°");
}

// A move and a turn were refused, so the scene is still in the wrong place. The tick confirms the scene only after the
// user has repeated both. If they repeat only the turn, the move is missing.
TEST_F(AdjustmentScreenTest, TickDoesNotConfirmAfterRefusedCorrection) {
  const auto moveScene = [this] { Drag({200, 500}, {225, 550}); };
  const auto turnScene = [this] { Menu->DirectionSliderController->SetSliderValue(20); };
  auto& ar = dynamic_cast<TestAr&>(*CurrentPhone().Ar);
  bool isMoveMissing = false;
  const auto isConfirmedAfter = [&](const std::vector<std::function<void()>>& repeatedCorrections) {
    ar.TrackingState = ArTrackingState::Limited;
    OpenAdjustmentScreen();
    moveScene();
    turnScene();
    ar.TrackingState = ArTrackingState::SessionTracking;
    Wait(0.2);
    for (const auto& correction : repeatedCorrections) correction();
    ReportedEvents.clear();
    Menu->CloseButtonClicked();
    EXPECT_EQ(ReportedEvents.back(), "close");
    isMoveMissing = Menu->IsMoveMissing();
    DestroyNow(Screen);
    return ReportedEvents.front() == "confirmed";
  };
  EXPECT_FALSE(isConfirmedAfter({}));
  EXPECT_FALSE(isConfirmedAfter({moveScene}));
  EXPECT_FALSE(isMoveMissing);
  EXPECT_FALSE(isConfirmedAfter({turnScene}));
  EXPECT_TRUE(isMoveMissing);
  EXPECT_TRUE(isConfirmedAfter({moveScene, turnScene}));
}

TEST_F(AdjustmentScreenTest, ShowsVerticalDrift) {
  struct Case {
    float Drift;
    MeasurementSystem System;
    const char* Text;
    bool IsCorrectionOffered;
  };
  for (const Case& test : std::vector<Case>{{0.04f, MeasurementSystem::Metric, " 0M", false},
                                            {0.32f, MeasurementSystem::Metric, "+0.3M", true},
                                            {-1.26f, MeasurementSystem::Metric, " -1.3M", true},
                                            {0.254f, MeasurementSystem::Imperial, "+10\"", true}}) {
    Drift = test.Drift;
    OpenAdjustmentScreen(test.System);
    Wait(0.2);
    EXPECT_EQ(Menu->VerticalDriftValueLabel->Text(), test.Text);
    EXPECT_EQ(Menu->DriftScaleController->FixElevationButton->IsActiveSelf(), test.IsCorrectionOffered) << test.Text;
    DestroyNow(Screen);
  }
}

}  // namespace
}  // namespace plom
