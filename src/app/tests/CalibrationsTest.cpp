// Tests the calibration by a user, at several sites.
#include <gtest/gtest.h>

#include "AdjustmentCalibrationMenuController.h"
#include "CaptureLocator.h"
#include "LocateUser.h"
#include "MapManager.h"
#include "MobileCalibrationManager.h"
#include "PhoneLocator.h"
#include "PositionAccuracyManager.h"
#include "RandomDay.h"
#include "Scene.h"
#include "SceneManager.h"
#include "UserLocationManager.h"

namespace plom {
namespace {

MobileCalibrationManager& OpenCalibration(RandomDay& day) {
  if (day.IsSceneLoaded()) day.TriggerEvent(MainSceneEvent::RecalibrationRequested, MainSceneState::Calibration);
  day.WaitFor("the calibration", [] {
    const auto* calibration = FindComponent<MobileCalibrationManager>();
    return calibration && calibration->CurrentState() == CalibrationStep::MapPositionCalibration;
  });
  return *FindComponent<MobileCalibrationManager>();
}

void Confirm(RandomDay& day, MobileCalibrationManager& calibration) {
  const int loadCountBefore = day.LoadCount();
  calibration.ConfirmPositionButtonClicked();
  day.Wait(2);  // until the map has stopped rotating
  calibration.DoneButtonClicked();
  day.WaitFor("the scene", [&] { return day.LoadCount() > loadCountBefore && day.IsSceneLoaded(); });
  day.Wait(1);
}

double PositionError(RandomDay& day) {
  return GeoCoordinate::Distance(SingletonOf<UserLocationManager>().GetUserLocation(),
                                 day.Phone().Walk->ToGeo(day.Pose().Position));
}

void Drag(RandomDay& day, const Vector2& from, const Vector2& to) {
  using enum TouchPhase;
  for (const auto& [phase, position] : {std::pair(Began, from), std::pair(Moved, to), std::pair(Ended, to)})
    day.Phone().Touches->Put(0, phase, position);
  day.Wait(0.5);
}

// Drags the map until the user's true position is in the middle.
void DragUserToMiddle(RandomDay& day, const IMapPositionController& converter, const MapTransformer& map) {
  const Vector2 middle(map.ScalingTransform->Position());
  Drag(day, middle, middle + Vector2(60, 0));  // the map starts to move only after a minimum distance
  const Vector2 user = converter.GeoToLocalCoordinates(day.Phone().Walk->ToGeo(day.Pose().Position));
  Drag(day, Vector2(map.TranslationTransform->ToWorld(Vector3(user, 0))), middle);
}

// Rotates the map until it matches the street.
void TurnMap(RandomDay& day, const MobileCalibrationManager& calibration) {
  constexpr float PIVOT_BELOW = 200;  // canvas units
  const MapTransformer& map = calibration.Controller->RectTransformer();
  const float turn = std::remainder(day.Pose().HeadingDegrees - map.RotationTransform->LocalEuler().z, 360.0f);
  const Vector2 middle(map.ScalingTransform->Position());
  const float distance = -PIVOT_BELOW * std::tan(glm::radians(turn)) * CanvasOf(map.Object())->ScaleFactor();
  Drag(day, middle, middle + Vector2(distance, 0));
}

void AnswerCall(RandomDay& day) {
  day.SleepPhone(20, true);
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
}

struct Calibrations : ::testing::Test {
  // The phone's own positions are accurate to a metre. No other receiver is used.
  explicit Calibrations(const char* phoneLocation = "1 0.5 1", double compassError = 0)
      : Day({.PhoneLocation = phoneLocation, .CompassError = compassError, .IsCalibrationUnattended = false}) {
    Day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
    Day.ChangeOptions([](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::Internal; });
    Day.Main().TriggerEvent(MainSceneEvent::SceneCalibrationCancelRequested);
    Day.WaitFor("the map", [&] { return Day.Main().CurrentState() == MainSceneState::Map; });
    Day.Main().TriggerEvent(MainSceneEvent::CloseMapRequested);
  }
  RandomDay Day;
};

// If the user cancels or skips the calibration, the scene is visible again, and no records are requested.
TEST_F(Calibrations, SceneIsHiddenDuringCalibration) {
  const auto sceneAndMarkerVisibility = [] {
    return std::pair(SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().IsActive(),
                     FindObject("/StaticObjects")->FindChild("WorldDirections")->IsActive());
  };
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, firstCalibration);
  EXPECT_EQ(sceneAndMarkerVisibility(), std::pair(true, true));
  Day.Wait(5);
  const auto requestCountBefore = Day.Organisation().Requests().size();
  for (const auto cancel :
       {&MobileCalibrationManager::CloseButtonClicked, &MobileCalibrationManager::SkipButtonClicked}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    EXPECT_EQ(sceneAndMarkerVisibility(), std::pair(false, false));
    (calibration.*cancel)();
    Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
    EXPECT_EQ(sceneAndMarkerVisibility(), std::pair(true, true));
    Day.Wait(5);
  }
  EXPECT_LT(PositionError(Day), 5);
  for (std::size_t i = requestCountBefore; i < Day.Organisation().Requests().size(); ++i)
    EXPECT_EQ(Day.Organisation().Requests()[i].Target.find("inradius"), std::string::npos);
}

// A sign-in link interrupts a calibration from the map. The user cancels the sign-in, then the calibration.
TEST_F(Calibrations, ReturnsToMapAfterCancelledSignIn) {
  Confirm(Day, OpenCalibration(Day));
  Day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.TriggerEvent(MainSceneEvent::RecalibrationRequested, MainSceneState::Calibration);
  Day.TriggerEvent(MainSceneEvent::SignInByDeepLinkRequested, MainSceneState::AddingNewCompanyAtTheCalibration);
  Day.TriggerEvent(MainSceneEvent::CanceledAddingNewCompany, MainSceneState::Calibration);
  Day.Wait(1);
  FindComponent<MobileCalibrationManager>()->CloseButtonClicked();
  Day.WaitFor("the map", [&] { return Day.Main().CurrentState() == MainSceneState::Map; });
}

// The user holds the phone low at the start of the calibration, but not at its end. The later height must be used.
TEST_F(Calibrations, UsesPhoneHeightAtEndOfCalibration) {
  for (const bool isCorrected : {true, false}) {
    SCOPED_TRACE(isCorrected);
    Day.ChangeOptions(
        [&](ApplicationOptionsViewModel& options) { options.IsAutoVerticalDriftAdjustmentEnabled = isCorrected; });
    const TruePose standingPose = Day.Pose();
    TruePose pose = standingPose;
    pose.Position.y = 0.7f;
    Day.MovePhoneTo(pose);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    Day.MovePhoneTo(standingPose);
    Confirm(Day, calibration);
    EXPECT_EQ(Day.FindSceneError(5), "");
  }
}

// The user turns to compare the map with the street, but does not rotate the map. The heading must follow.
TEST_F(Calibrations, HeadingIsRightAfterUserTurns) {
  for (const float degrees : {3.5f, 60.0f}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const int loadCountBefore = Day.LoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    TruePose pose = Day.Pose();
    pose.HeadingDegrees += degrees;
    Day.MovePhoneTo(pose);
    Day.Wait(0.15);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.LoadCount() > loadCountBefore && Day.IsSceneLoaded(); });
    EXPECT_NEAR(std::remainder(SingletonOf<UserLocationManager>().GetUserRotation() - pose.HeadingDegrees, 360.0), 0,
                0.5);
    pose.HeadingDegrees -= degrees;
    Day.MovePhoneTo(pose);
  }
}

// The phone has no satellites and repeats its last position. The map must still follow the walking user.
TEST_F(Calibrations, MapFollowsUserWithoutSatellites) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Day.Phone().Walk->CoverSky(true);
  Day.WalkTo(3, 60);
  Confirm(Day, calibration);
  EXPECT_LT(PositionError(Day), 5);
}

// Relocalisation has failed below a bridge, without satellites. The user's position must still follow the walk.
TEST_F(Calibrations, FindsUserWithoutSatellitesInUncertainScene) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  Day.Phone().Walk->CoverSky(true);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  Day.WalkTo(3, 60);
  Day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 5);
}

// The phone is locked while the user drives on. It finds its new position only some seconds after the drive.
TEST_F(Calibrations, MapShowsUserAtNextSite) {
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, firstCalibration);
  EXPECT_LT(PositionError(Day), 5);
  for (const bool isOpenDuringDrive : {false, true}) {
    SCOPED_TRACE(isOpenDuringDrive);
    const auto driveOn = [&] {
      Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
      Day.Phone().Walk->CoverSky(true);
      Day.WalkTo(3, isOpenDuringDrive ? 27 : 110);
      Day.Phone().Ar->ChangeOrigin();
    };
    if (!isOpenDuringDrive) driveOn();
    Day.Wait(3);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    if (isOpenDuringDrive) driveOn();
    Day.Wait(3);
    Day.Phone().Walk->CoverSky(false);
    Day.Wait(5);
    Confirm(Day, calibration);
    EXPECT_LT(PositionError(Day), 5);
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());
  }
}

// A CaptureLocator looks for a better position five times a second, so the test starts one in each of 15 frames.
TEST_F(Calibrations, NewRecordsAtNextSiteKeepPosition) {
  Confirm(Day, OpenCalibration(Day));
  Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  Day.WalkTo(3, 110);
  Day.Phone().Ar->ChangeOrigin();
  Day.Wait(8);
  const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.Pose().Position);
  double maxError = 0;
  for (int frame = 0; frame < 15; ++frame) {
    SceneObject::Create("Record")->Add<CaptureLocator>().Locate([&](const LocationEstimate& estimate, double) {
      maxError = std::max(maxError, GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), userLocation));
    });
    Day.Wait(0.015);
  }
  Confirm(Day, OpenCalibration(Day));
  EXPECT_LT(maxError, 5);
}

// The user has walked with the phone locked, so tracking needs some seconds. New records must wait for the right pose.
TEST_F(Calibrations, NewRecordsAfterUnlockingHaveRightPose) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  double metresNorth = 30;
  for (const LostPose pose : {LostPose::Held, LostPose::Turned, LostPose::Guessed})
    for (const double secondsAwake : {0.5, 2.0}) {
      Day.WalkTo(3, metresNorth);
      Day.Phone().Ar->LostPoseMode = pose;
      Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
      Day.WalkTo(3, metresNorth = 130 - metresNorth);
      Day.SleepPhone(1, true);
      Day.Wait(secondsAwake);
      const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.Pose().Position);
      const double trueHeading = Day.Pose().HeadingDegrees;
      double positionError = 0, headingError = 0;
      SceneObject::Create("Record")->Add<CaptureLocator>().Locate(
          [&](const LocationEstimate& estimate, double measuredHeading) {
            positionError = GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), userLocation);
            headingError = std::abs(std::remainder(measuredHeading - trueHeading, 360.0));
          });
      Day.Wait(2);
      Day.Phone().Ar->Lose(ArNotTrackingReason::None);
      Day.Wait(1);
      EXPECT_LT(positionError, 2) << int(pose) << ", " << secondsAwake;
      EXPECT_LT(headingError, 5) << int(pose) << ", " << secondsAwake;
    }
}

struct CalibrationsNearCar : Calibrations {
  CalibrationsNearCar() : Calibrations("1 0.5 1", 12) {}
};

TEST_F(CalibrationsNearCar, NewRecordsAfterPhoneCallKeepPosition) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  AnswerCall(Day);
  const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.Pose().Position);
  double maxError = 0;
  SceneObject::Create("Record")->Add<CaptureLocator>().Locate([&](const LocationEstimate& estimate, double) {
    maxError = std::max(maxError, GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), userLocation));
  });
  Day.WalkTo(3, 120);
  Day.WalkTo(3, 27);
  EXPECT_LT(maxError, 2);
}

// Between houses, the phone's positions have errors of some metres, and a car nearby disturbs the compass.
struct CalibrationsInTheCity : Calibrations {
  CalibrationsInTheCity() : Calibrations("6 0.5 1", 12) {}
};

TEST_F(CalibrationsInTheCity, KeepsManualPositionAndHeading) {
  enum Call { None, WhileDraggingMap, WhileRotatingMap };
  for (const Call call : {None, WhileDraggingMap, WhileRotatingMap}) {
    SCOPED_TRACE(call);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const auto& menu = *calibration.Controller;
    DragUserToMiddle(Day, *menu.Placemarks->MapPositionController, menu.RectTransformer());
    if (call == WhileDraggingMap) AnswerCall(Day);
    const int loadCountBefore = Day.LoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    TurnMap(Day, calibration);
    if (call == WhileRotatingMap) {
      AnswerCall(Day);
      TurnMap(Day, calibration);
    }
    // The user steps aside for a car, looks up, and turns a little.
    Day.WalkTo(Day.Pose().Position.x + (call == None ? 2 : -2), Day.Pose().Position.z + 2);
    TruePose pose = Day.Pose();
    pose.PitchDegrees = 5;
    pose.HeadingDegrees += 5;
    Day.MovePhoneTo(pose);
    Day.Wait(5);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.LoadCount() > loadCountBefore && Day.IsSceneLoaded(); });
    Day.Wait(1);
    EXPECT_EQ(Day.FindSceneError(), "");
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
  }
}

// The user walks on after each step of the calibration, and tracking jumps between two steps.
TEST_F(CalibrationsInTheCity, ManualPositionFollowsWalkingUser) {
  const auto walkOn = [this](double metres) { Day.WalkTo(3, Day.Pose().Position.z + metres); };
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  DragUserToMiddle(Day, *firstCalibration.Controller->Placemarks->MapPositionController,
                   firstCalibration.Controller->RectTransformer());
  walkOn(4);
  firstCalibration.ConfirmPositionButtonClicked();
  Day.Wait(2);
  TurnMap(Day, firstCalibration);
  Day.Phone().Ar->Jump({1, 0, 1});
  firstCalibration.GoToPositionCalibration();
  Day.Wait(1);
  walkOn(4);
  Confirm(Day, firstCalibration);
  EXPECT_EQ(Day.FindSceneError(), "");
  EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());

  // The user calibrates again while walking to the next trench, but corrects nothing on the map.
  MobileCalibrationManager& again = OpenCalibration(Day);
  walkOn(10);
  Confirm(Day, again);
  EXPECT_LT(PositionError(Day), 0.5);

  // Relocalisation fails during the calibration, and the location service is off. So the position is unknown.
  Day.Phone().Permissions->Answer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  for (const bool isRotatingMap : {false, true}) {
    MobileCalibrationManager& lastCalibration = OpenCalibration(Day);
    DragUserToMiddle(Day, *lastCalibration.Controller->Placemarks->MapPositionController,
                     lastCalibration.Controller->RectTransformer());
    if (isRotatingMap) lastCalibration.ConfirmPositionButtonClicked(), Day.Wait(2);
    Day.Phone().Ar->LostPoseMode = LostPose::Guessed;
    Day.Phone().Ar->Lose(ArNotTrackingReason::InsufficientFeatures);
    walkOn(8);
    Day.Phone().Ar->FailRelocalisation();
    Day.Wait(3);
    Confirm(Day, lastCalibration);
    EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain()) << isRotatingMap;
  }
}

// A phone call changes tracking's origin, so the distance to the receiver is unknown. The manual position must stay.
TEST_F(Calibrations, KeepsManualPositionWithReceiverLeftBehind) {
  Day.ChangeOptions(
      [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
  Confirm(Day, OpenCalibration(Day));
  Day.WaitFor("the receiver", [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
  for (const bool isPhoneLocked : {false, true}) {  // while the user leaves the receiver
    SCOPED_TRACE(isPhoneLocked);
    Day.WalkTo(3, 40);
    Day.Phone().Walk->LeaveReceivers(true);
    if (isPhoneLocked) Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, 60);
    if (isPhoneLocked) Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    DragUserToMiddle(Day, *calibration.Controller->Placemarks->MapPositionController,
                     calibration.Controller->RectTransformer());
    AnswerCall(Day);
    Confirm(Day, calibration);
    EXPECT_LT(PositionError(Day), 0.5);
    Day.Phone().Walk->LeaveReceivers(false);
  }
}

// While the phone is locked, the user walks away from the receiver. The application cannot detect that at once.
TEST_F(Calibrations, DistantReceiverDoesNotContradictCalibration) {
  Day.ChangeOptions(
      [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
  Confirm(Day, OpenCalibration(Day));
  Day.WaitFor("the receiver", [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
  Day.WalkTo(3, 40);
  Day.Phone().Walk->LeaveReceivers(true);
  Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  Day.WalkTo(3, 60);
  Day.Phone().Ar->ChangeOrigin();
  Day.Wait(5);
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  DragUserToMiddle(Day, *calibration.Controller->Placemarks->MapPositionController,
                   calibration.Controller->RectTransformer());
  Confirm(Day, calibration);
  const auto& accuracy = SingletonOf<PositionAccuracyManager>();
  for (const bool hasCall : {false, true}) {
    SCOPED_TRACE(hasCall);
    if (hasCall) AnswerCall(Day);
    Day.Wait(15);
    EXPECT_FALSE(accuracy.HasSceneDrifted());
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
    Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the screen", [&] { return Day.Main().CurrentState() == MainSceneState::AdjustCalibration; });
    Day.Wait(1);
    FindComponent<AdjustmentCalibrationMenuController>()->CloseButtonClicked();  // confirms the scene
    Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
    EXPECT_LT(PositionError(Day), 0.5);
    EXPECT_FALSE(accuracy.IsSceneUncertain());
  }
  AnswerCall(Day);
  MobileCalibrationManager& again = OpenCalibration(Day);
  Day.Wait(2);
  Confirm(Day, again);
  EXPECT_LT(PositionError(Day), 0.5);
  Day.WalkTo(3, 64);
  Day.Wait(1);
  EXPECT_TRUE(SingletonOf<PhoneLocator>().IsReceiverLeftBehind());
}

// Calibrations while an external receiver checks the scene, but does not correct it.
struct CalibrationsWithReceiver : Calibrations {
  void UseReceiver() {
    Day.ChangeOptions(
        [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
    Day.WaitFor("the receiver",
                [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
    Day.Wait(5);
  }
  void WalkWithPhoneLocked(double north) {
    Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, north);
    Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
  }
  const PositionAccuracyManager& Accuracy = SingletonOf<PositionAccuracyManager>();
};

TEST_F(CalibrationsWithReceiver, NewReceiverCorrectsUserPosition) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  WalkWithPhoneLocked(110);
  UseReceiver();
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
}

TEST_F(CalibrationsWithReceiver, DraggedMapFollowsReceiverToNextSite) {
  UseReceiver();
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  DragUserToMiddle(Day, *calibration.Controller->Placemarks->MapPositionController,
                   calibration.Controller->RectTransformer());
  WalkWithPhoneLocked(70);
  Confirm(Day, calibration);
  EXPECT_LT(PositionError(Day), 0.5);
}

// The user drags the map, then cancels or returns to the measured position. Neither confirms the dragged position.
TEST_F(CalibrationsWithReceiver, CancelledCalibrationConfirmsNoPosition) {
  UseReceiver();
  Confirm(Day, OpenCalibration(Day));
  for (const bool isCancelled : {true, false}) {
    SCOPED_TRACE(isCancelled);
    WalkWithPhoneLocked(isCancelled ? 70 : 110);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    const Vector2 middle(calibration.Controller->RectTransformer().ScalingTransform->Position());
    Drag(Day, middle, middle + Vector2(150, 0));
    isCancelled ? calibration.CloseButtonClicked() : calibration.GpsButtonClicked();
    Day.Wait(3);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
  }
}

// Below a bridge, there are no satellites, and relocalisation fails. So the receiver's last fix is outdated.
TEST_F(CalibrationsWithReceiver, IgnoresFixesFromBeforeFailedRelocalisation) {
  UseReceiver();
  for (const bool isRotatingMap : {false, true}) {
    SCOPED_TRACE(isRotatingMap);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    DragUserToMiddle(Day, *calibration.Controller->Placemarks->MapPositionController,
                     calibration.Controller->RectTransformer());
    if (isRotatingMap) calibration.ConfirmPositionButtonClicked(), Day.Wait(2);
    Day.Phone().Walk->CoverSky(true);
    Day.Phone().Ar->LostPoseMode = LostPose::Guessed;
    Day.Phone().Ar->Lose(ArNotTrackingReason::InsufficientFeatures);
    Day.WalkTo(3, Day.Pose().Position.z + 8);
    Day.Phone().Ar->FailRelocalisation();
    Day.Wait(1);
    Confirm(Day, calibration);
    EXPECT_TRUE(Accuracy.IsPositionUncertain());
    Day.Phone().Walk->CoverSky(false);
    Day.Wait(5);
  }
}

// The receiver is in the van. While the adjustment is open, the application notices that the scene is far from the
// receiver.
TEST_F(CalibrationsWithReceiver, ManualAdjustmentOverridesDistantReceiver) {
  UseReceiver();
  Confirm(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  WalkWithPhoneLocked(52);
  Day.Phone().Walk->LeaveReceivers(true);
  WalkWithPhoneLocked(60);
  Day.Wait(3);
  Day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(8);
  EXPECT_TRUE(Accuracy.HasSceneDrifted());
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, -20});
  Day.Wait(3);
  EXPECT_LT(PositionError(Day), 0.5);
  EXPECT_FALSE(Accuracy.HasSceneDrifted());
}

// The user has moved the scene to a wrong place, and tracking is lost for a moment. "Adjust" must correct the scene.
TEST_F(CalibrationsWithReceiver, CarriedReceiverCorrectsWrongAdjustment) {
  UseReceiver();
  Confirm(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  Day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(1);
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, 8});
  Day.TriggerEvent(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
  Day.Wait(15);
  Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  Day.Wait(0.5);
  Day.Phone().Ar->Lose(ArNotTrackingReason::None);
  Day.Wait(3);
  EXPECT_TRUE(Accuracy.HasSceneDrifted());
  Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  Day.Wait(3);
  EXPECT_LT(PositionError(Day), 0.5);
}

// Tracking has not noticed a drive, so the scene is 300 m away. The map must still show the user's true position.
TEST_F(Calibrations, AdjustingMapKeepsUserPosition) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  Day.Wait(20);
  Day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.Wait(1);
  auto& map = *FindComponent<MapManager>();
  const auto& mapLayer = *map.Object().GetInChildren<MapPlacemarkProvider>();
  const auto mapError = [&] {
    return GeoCoordinate::Distance(mapLayer.MapPositionController->GetCurrentGeoCoordinates(),
                                   Day.Phone().Walk->ToGeo(Day.Pose().Position));
  };
  const auto adjustMap = [&](const std::function<void()>& work) {
    Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the adjustment", [&] { return map.CurrentState() == MapState::Adjustment; });
    Day.Wait(1);
    EXPECT_LT(mapError(), 5);
    work();
    map.CloseAdjustCalibrationButtonClicked();
    Day.WaitFor("its end", [&] { return map.CurrentState() == MapState::Default; });
  };
  EXPECT_LT(mapError(), 5);
  adjustMap([] {});
  const auto& accuracy = SingletonOf<PositionAccuracyManager>();
  EXPECT_TRUE(accuracy.IsPositionUncertain());
  map.UserPositionButtonClicked();
  EXPECT_LT(mapError(), 5);

  adjustMap([&] { DragUserToMiddle(Day, *mapLayer.MapPositionController, *mapLayer.RectTransformer); });
  EXPECT_FALSE(accuracy.IsSceneUncertain());
  Day.TriggerEvent(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
  Day.Wait(1);
  EXPECT_EQ(Day.FindSceneError(), "");
}

// The location service is off, and so is the compass. The user has corrected nothing by hand.
TEST_F(Calibrations, SceneIsUncertainWithoutAnyPosition) {
  Day.Phone().Permissions->Answer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  Confirm(Day, OpenCalibration(Day));
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain());
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
}

}  // namespace
}  // namespace plom
