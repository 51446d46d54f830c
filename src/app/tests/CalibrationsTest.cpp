// Tests calibrations in which the user checks position and heading on a map, and may correct them.
#include <gtest/gtest.h>

#include "AdjustmentCalibrationMenuController.h"
#include "ApplicationTest.h"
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
    return calibration && calibration->CurrentStep() == CalibrationStep::MapPositionCalibration;
  });
  return *FindComponent<MobileCalibrationManager>();
}

void ConfirmCalibration(RandomDay& day, MobileCalibrationManager& calibration) {
  const int sceneLoadsBefore = day.SceneLoadCount();
  calibration.ConfirmPositionButtonClicked();
  day.Wait(2);  // until the map has stopped rotating
  calibration.DoneButtonClicked();
  day.WaitFor("the scene", [&] { return day.SceneLoadCount() > sceneLoadsBefore && day.IsSceneLoaded(); });
  day.Wait(1);
}

double UserPositionError(RandomDay& day) {
  return GeoCoordinate::Distance(SingletonOf<UserLocationManager>().GetUserLocation(),
                                 day.Phone().Walk->ToGeo(day.PhonePose().Position));
}

// Drags the map until the user's true position is in its centre.
void DragMapToUser(RandomDay& day, const IMapPositionController& mapPositionController,
                   const MapTransformer& mapTransformer) {
  const Vector2 mapCentre(mapTransformer.ScalingTransform->Position());
  const auto userPixel = [&] {
    const Vector2 userOnMap =
        mapPositionController.GeoToLocalCoordinates(day.Phone().Walk->ToGeo(day.PhonePose().Position));
    return Vector2(mapTransformer.TranslationTransform->ToWorld(Vector3(userOnMap, 0)));
  };
  // Moves the user away from the centre first, because the map ignores very short drags.
  day.DragFinger(mapCentre, mapCentre + Vector2(userPixel().x < mapCentre.x ? -60 : 60, 0));
  // Drags in two steps, because a long drag might start on a button.
  for (const float part : {0.5f, 1.0f}) day.DragFinger(mapCentre + part * (userPixel() - mapCentre), mapCentre);
}

// Rotates the map by a drag until its direction matches the street.
void AlignMapWithStreet(RandomDay& day, const MobileCalibrationManager& calibration) {
  constexpr float PIVOT_BELOW_FINGER = 200;  // canvas units from the start of the drag down to the rotation's centre
  const MapTransformer& mapTransformer = calibration.Controller->RectTransformer();
  const float turnDegrees =
      std::remainder(day.PhonePose().HeadingDegrees - mapTransformer.RotationTransform->LocalEuler().z, 360.0f);
  const Vector2 mapCentre(mapTransformer.ScalingTransform->Position());
  const float dragDistance =
      -PIVOT_BELOW_FINGER * std::tan(glm::radians(turnDegrees)) * CanvasOf(mapTransformer.Object())->ScaleFactor();
  day.DragFinger(mapCentre, mapCentre + Vector2(dragDistance, 0));
}

void AnswerPhoneCall(RandomDay& day) {
  day.SleepPhone(20, true);
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
}

struct Calibrations : ::testing::Test {
  // Starts the day without an external receiver. By default, the phone's own positions are accurate to a metre.
  explicit Calibrations(const char* locationServiceTraits = "1 0.5 1", double compassErrorDegrees = 0)
      : Day({.LocationServiceTraits = locationServiceTraits,
             .CompassErrorDegrees = compassErrorDegrees,
             .IsCalibrationUnattended = false}) {
    Day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
    Day.ChangeOptions([](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::Internal; });
    Day.MainScene().TriggerEvent(MainSceneEvent::SceneCalibrationCancelRequested);
    Day.WaitFor("the map", [&] { return Day.MainScene().CurrentState() == MainSceneState::Map; });
    Day.MainScene().TriggerEvent(MainSceneEvent::CloseMapRequested);
  }
  RandomDay Day;
};

// Also checks that cancelling or skipping a calibration shows the scene again, without new requests for records.
TEST_F(Calibrations, SceneIsHiddenDuringCalibration) {
  const auto areSceneAndMarkersVisible = [] {
    return std::pair(SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().IsActive(),
                     FindObject("/StaticObjects")->FindChild("WorldDirections")->IsActive());
  };
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, firstCalibration);
  EXPECT_EQ(areSceneAndMarkersVisible(), std::pair(true, true));
  Day.Wait(5);
  const auto requestCountBefore = Day.Server().Requests().size();
  for (const auto cancelCalibration :
       {&MobileCalibrationManager::CloseButtonClicked, &MobileCalibrationManager::SkipButtonClicked}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    EXPECT_EQ(areSceneAndMarkersVisible(), std::pair(false, false));
    (calibration.*cancelCalibration)();
    Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
    EXPECT_EQ(areSceneAndMarkersVisible(), std::pair(true, true));
    Day.Wait(5);
  }
  EXPECT_LT(UserPositionError(Day), 5);
  for (std::size_t i = requestCountBefore; i < Day.Server().Requests().size(); ++i)
    EXPECT_EQ(Day.Server().Requests()[i].Target.find("inradius"), std::string::npos);
}

// A sign-in link interrupts a calibration that was started on the map. The user cancels the sign-in, then the
// calibration.
TEST_F(Calibrations, CancelledCalibrationReturnsToMapDespiteSignIn) {
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.TriggerEvent(MainSceneEvent::RecalibrationRequested, MainSceneState::Calibration);
  Day.TriggerEvent(MainSceneEvent::SignInByDeepLinkRequested, MainSceneState::AddingNewCompanyAtTheCalibration);
  Day.TriggerEvent(MainSceneEvent::CanceledAddingNewCompany, MainSceneState::Calibration);
  Day.Wait(1);
  FindComponent<MobileCalibrationManager>()->CloseButtonClicked();
  Day.WaitFor("the map", [&] { return Day.MainScene().CurrentState() == MainSceneState::Map; });
}

// The user holds the phone low at the start of the calibration, but higher at its end. The height at the end must be
// used.
TEST_F(Calibrations, UsesPhoneHeightAtEndOfCalibration) {
  for (const bool isHeightCorrectionEnabled : {true, false}) {
    SCOPED_TRACE(isHeightCorrectionEnabled);
    Day.ChangeOptions([&](ApplicationOptionsViewModel& options) {
      options.IsAutoVerticalDriftAdjustmentEnabled = isHeightCorrectionEnabled;
    });
    const TruePose standingPose = Day.PhonePose();
    TruePose pose = standingPose;
    pose.Position.y = 0.7f;
    Day.MovePhoneTo(pose);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    Day.MovePhoneTo(standingPose);
    ConfirmCalibration(Day, calibration);
    EXPECT_EQ(Day.FindSceneError(5), "");
  }
}

// The user turns to compare the map with the street, but does not rotate the map. The heading must stay right.
TEST_F(Calibrations, TurningPhoneDuringCalibrationKeepsHeadingCorrect) {
  for (const float turnDegrees : {3.5f, 60.0f}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const int sceneLoadsBefore = Day.SceneLoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    TruePose pose = Day.PhonePose();
    pose.HeadingDegrees += turnDegrees;
    Day.MovePhoneTo(pose);
    Day.Wait(0.15);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.SceneLoadCount() > sceneLoadsBefore && Day.IsSceneLoaded(); });
    EXPECT_NEAR(std::remainder(SingletonOf<UserLocationManager>().GetUserRotation() - pose.HeadingDegrees, 360.0), 0,
                0.5);
    pose.HeadingDegrees -= turnDegrees;
    Day.MovePhoneTo(pose);
  }
}

// Without satellites, the phone's location service repeats its last position. The map must still follow the walking
// user.
TEST_F(Calibrations, MapFollowsUserWithoutSatellites) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Day.Phone().Walk->SetSkyCovered(true);
  Day.WalkTo(3, 60);
  ConfirmCalibration(Day, calibration);
  EXPECT_LT(UserPositionError(Day), 5);
}

// The scene's position is uncertain, because relocalisation has failed below a bridge. The user's position must still
// follow the walk.
TEST_F(Calibrations, UserPositionFollowsWalkAfterFailedRelocalisation) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, calibration);
  Day.Phone().Walk->SetSkyCovered(true);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  Day.WalkTo(3, 60);
  Day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, Day.Phone().Walk->ToGeo(Day.PhonePose().Position)), 5);
}

// While the user drives to the next site, the phone is locked and has no satellites. It gets a new position only some
// seconds after the drive.
TEST_F(Calibrations, CalibrationFindsUserAtNextSite) {
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, firstCalibration);
  EXPECT_LT(UserPositionError(Day), 5);
  for (const bool isCalibratingDuringDrive : {false, true}) {
    SCOPED_TRACE(isCalibratingDuringDrive);
    const auto driveToNextSite = [&] {
      Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
      Day.Phone().Walk->SetSkyCovered(true);
      Day.WalkTo(3, isCalibratingDuringDrive ? 27 : 110);
      Day.Phone().Ar->ChangeOrigin();
    };
    if (!isCalibratingDuringDrive) driveToNextSite();
    Day.Wait(3);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    if (isCalibratingDuringDrive) driveToNextSite();
    Day.Wait(3);
    Day.Phone().Walk->SetSkyCovered(false);
    Day.Wait(5);
    ConfirmCalibration(Day, calibration);
    EXPECT_LT(UserPositionError(Day), 5);
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());
  }
}

// Creates 15 records, one in each frame. Their positions must be right at once, and must stay right during the next
// calibration.
TEST_F(Calibrations, NewRecordsGetUserPositionAtNextSite) {
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  Day.WalkTo(3, 110);
  Day.Phone().Ar->ChangeOrigin();
  Day.Wait(8);
  const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.PhonePose().Position);
  double maxPositionError = 0;
  for (int frame = 0; frame < 15; ++frame) {
    SceneObject::Create("Record")->Add<CaptureLocator>().LocateCapture([&](const LocationEstimate& estimate, double) {
      maxPositionError =
          std::max(maxPositionError, GeoCoordinate::Distance(estimate.Position.IgnoreAltitude(), userLocation));
    });
    Day.Wait(0.015);
  }
  ConfirmCalibration(Day, OpenCalibration(Day));
  EXPECT_LT(maxPositionError, 5);
}

// The user has walked with the phone locked, so tracking needs some seconds to work again. A record that is created in
// this time must get the right pose as soon as tracking works.
TEST_F(Calibrations, NewRecordGetsPoseWhenTrackingReturns) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, calibration);
  double targetNorth = 30;
  for (const LostPose lostPoseMode : {LostPose::Frozen, LostPose::RotationOnly, LostPose::Estimated})
    for (const double secondsAfterUnlocking : {0.5, 2.0}) {
      Day.WalkTo(3, targetNorth);
      Day.Phone().Ar->LostPoseMode = lostPoseMode;
      Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
      Day.WalkTo(3, targetNorth = 130 - targetNorth);
      Day.SleepPhone(1, true);
      Day.Wait(secondsAfterUnlocking);
      const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.PhonePose().Position);
      const double trueHeading = Day.PhonePose().HeadingDegrees;
      double positionError = 0, headingError = 0;
      SceneObject::Create("Record")->Add<CaptureLocator>().LocateCapture(
          [&](const LocationEstimate& estimate, double measuredHeading) {
            positionError = GeoCoordinate::Distance(estimate.Position.IgnoreAltitude(), userLocation);
            headingError = std::abs(std::remainder(measuredHeading - trueHeading, 360.0));
          });
      Day.Wait(2);
      Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
      Day.Wait(1);
      EXPECT_LT(positionError, 2) << int(lostPoseMode) << ", " << secondsAfterUnlocking;
      EXPECT_LT(headingError, 5) << int(lostPoseMode) << ", " << secondsAfterUnlocking;
    }
}

struct CalibrationsNearCar : Calibrations {
  CalibrationsNearCar() : Calibrations("1 0.5 1", 12) {}
};

// The position of the record must also stay right while the user walks on.
TEST_F(CalibrationsNearCar, NewRecordGetsUserPositionAfterPhoneCall) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, calibration);
  AnswerPhoneCall(Day);
  const GeoCoordinate userLocation = Day.Phone().Walk->ToGeo(Day.PhonePose().Position);
  double maxPositionError = 0;
  SceneObject::Create("Record")->Add<CaptureLocator>().LocateCapture([&](const LocationEstimate& estimate, double) {
    maxPositionError =
        std::max(maxPositionError, GeoCoordinate::Distance(estimate.Position.IgnoreAltitude(), userLocation));
  });
  Day.WalkTo(3, 120);
  Day.WalkTo(3, 27);
  EXPECT_LT(maxPositionError, 2);
}

// Between houses, the phone's positions have errors of some metres, and a car nearby disturbs the compass.
struct CalibrationsInTheCity : Calibrations {
  CalibrationsInTheCity() : Calibrations("6 0.5 1", 12) {}
};

TEST_F(CalibrationsInTheCity, KeepsManualPositionAndHeading) {
  enum PhoneCall { None, WhileDraggingMap, WhileRotatingMap };
  for (const PhoneCall phoneCall : {None, WhileDraggingMap, WhileRotatingMap}) {
    SCOPED_TRACE(phoneCall);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const auto& calibrationMenu = *calibration.Controller;
    DragMapToUser(Day, *calibrationMenu.Placemarks->MapPositionController, calibrationMenu.RectTransformer());
    if (phoneCall == WhileDraggingMap) AnswerPhoneCall(Day);
    const int sceneLoadsBefore = Day.SceneLoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    AlignMapWithStreet(Day, calibration);
    if (phoneCall == WhileRotatingMap) {
      AnswerPhoneCall(Day);
      AlignMapWithStreet(Day, calibration);
    }
    // The user steps aside for a car, looks up, and turns a little.
    Day.WalkTo(Day.PhonePose().Position.x + (phoneCall == None ? 2 : -2), Day.PhonePose().Position.z + 2);
    TruePose pose = Day.PhonePose();
    pose.PitchDegrees = 5;
    pose.HeadingDegrees += 5;
    Day.MovePhoneTo(pose);
    Day.Wait(5);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.SceneLoadCount() > sceneLoadsBefore && Day.IsSceneLoaded(); });
    Day.Wait(1);
    EXPECT_EQ(Day.FindSceneError(), "");
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
  }
}

// The user walks on during the calibration, and tracking jumps.
TEST_F(CalibrationsInTheCity, ManualPositionFollowsWalkingUser) {
  const auto walkNorth = [this](double metres) { Day.WalkTo(3, Day.PhonePose().Position.z + metres); };
  MobileCalibrationManager& firstCalibration = OpenCalibration(Day);
  Day.Wait(5);
  DragMapToUser(Day, *firstCalibration.Controller->Placemarks->MapPositionController,
                firstCalibration.Controller->RectTransformer());
  walkNorth(4);
  firstCalibration.ConfirmPositionButtonClicked();
  Day.Wait(2);
  AlignMapWithStreet(Day, firstCalibration);
  Day.Phone().Ar->JumpPositionBy({1, 0, 1});
  firstCalibration.GoToPositionCalibration();
  Day.Wait(1);
  walkNorth(4);
  ConfirmCalibration(Day, firstCalibration);
  EXPECT_EQ(Day.FindSceneError(), "");
  EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());

  // The user calibrates again while walking to the next trench, but corrects nothing on the map.
  MobileCalibrationManager& secondCalibration = OpenCalibration(Day);
  walkNorth(10);
  ConfirmCalibration(Day, secondCalibration);
  EXPECT_LT(UserPositionError(Day), 0.5);

  // Relocalisation fails during the calibration, and the location service is off. So the position must be marked as
  // uncertain.
  Day.Phone().Permissions->SetPermissionAnswer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  for (const bool isRotatingMap : {false, true}) {
    MobileCalibrationManager& lastCalibration = OpenCalibration(Day);
    DragMapToUser(Day, *lastCalibration.Controller->Placemarks->MapPositionController,
                  lastCalibration.Controller->RectTransformer());
    if (isRotatingMap) lastCalibration.ConfirmPositionButtonClicked(), Day.Wait(2);
    Day.Phone().Ar->LostPoseMode = LostPose::Estimated;
    Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::InsufficientFeatures);
    walkNorth(8);
    Day.Phone().Ar->FailRelocalisation();
    Day.Wait(3);
    ConfirmCalibration(Day, lastCalibration);
    EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain()) << isRotatingMap;
  }
}

// The user places the map in a dark van without satellites. When tracking starts, the application cannot know if they
// have walked on since. The scene is in the right place, but the phone's next fix is metres away from it.
TEST_F(CalibrationsInTheCity, CheckmarkConfirmsPositionAfterLateTracking) {
  Day.Phone().Walk->SetSkyCovered(true);
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::InsufficientLight);
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  DragMapToUser(Day, *calibration.Controller->Placemarks->MapPositionController,
                calibration.Controller->RectTransformer());
  Day.Wait(6);
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  Day.Wait(1);
  ConfirmCalibration(Day, calibration);
  Day.Phone().Walk->SetSkyCovered(false);
  Day.Wait(3);
  EXPECT_LT(UserPositionError(Day), 0.5);
  const auto& accuracyManager = SingletonOf<PositionAccuracyManager>();
  EXPECT_TRUE(accuracyManager.IsPositionUncertain());
  Day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  FindComponent<AdjustmentCalibrationMenuController>()->CloseButtonClicked();
  EXPECT_FALSE(accuracyManager.IsPositionUncertain());
}

// A phone call changes tracking's origin, so the distance to the receiver is unknown. The position that the user has
// set on the map must stay.
TEST_F(Calibrations, KeepsManualPositionIfReceiverWasLeftBehind) {
  Day.ChangeOptions(
      [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.WaitFor("the receiver", [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
  for (const bool isPhoneLocked : {false, true}) {  // while the user leaves the receiver
    SCOPED_TRACE(isPhoneLocked);
    Day.WalkTo(3, 40);
    Day.Phone().Walk->SetReceiversLeftBehind(true);
    if (isPhoneLocked) Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, 60);
    if (isPhoneLocked) Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    DragMapToUser(Day, *calibration.Controller->Placemarks->MapPositionController,
                  calibration.Controller->RectTransformer());
    AnswerPhoneCall(Day);
    ConfirmCalibration(Day, calibration);
    EXPECT_LT(UserPositionError(Day), 0.5);
    Day.Phone().Walk->SetReceiversLeftBehind(false);
  }
}

// The user walks away from the receiver with the phone locked, so the application does not notice the distance at once.
// The receiver's position must not override the calibration.
TEST_F(Calibrations, CalibrationOverridesDistantReceiver) {
  Day.ChangeOptions(
      [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.WaitFor("the receiver", [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
  Day.WalkTo(3, 40);
  Day.Phone().Walk->SetReceiversLeftBehind(true);
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  Day.WalkTo(3, 60);
  Day.Phone().Ar->ChangeOrigin();
  Day.Wait(5);
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  DragMapToUser(Day, *calibration.Controller->Placemarks->MapPositionController,
                calibration.Controller->RectTransformer());
  ConfirmCalibration(Day, calibration);
  const auto& accuracyManager = SingletonOf<PositionAccuracyManager>();
  for (const bool hasPhoneCall : {false, true}) {
    SCOPED_TRACE(hasPhoneCall);
    if (hasPhoneCall) AnswerPhoneCall(Day);
    Day.Wait(15);
    EXPECT_FALSE(accuracyManager.HasSceneDrifted());
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, Day.Phone().Walk->ToGeo(Day.PhonePose().Position)), 0.5);
    Day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the screen", [&] { return Day.MainScene().CurrentState() == MainSceneState::AdjustCalibration; });
    Day.Wait(1);
    FindComponent<AdjustmentCalibrationMenuController>()->CloseButtonClicked();  // the check mark confirms the scene
    Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
    EXPECT_LT(UserPositionError(Day), 0.5);
    EXPECT_FALSE(accuracyManager.IsSceneUncertain());
  }
  AnswerPhoneCall(Day);
  MobileCalibrationManager& lastCalibration = OpenCalibration(Day);
  Day.Wait(2);
  ConfirmCalibration(Day, lastCalibration);
  EXPECT_LT(UserPositionError(Day), 0.5);
  Day.WalkTo(3, 64);
  Day.Wait(1);
  EXPECT_TRUE(SingletonOf<PhoneLocator>().IsReceiverLeftBehind());
}

// After UseReceiver(), an external receiver checks the position of the scene, but does not correct it.
struct CalibrationsWithReceiver : Calibrations {
  void UseReceiver() {
    Day.ChangeOptions(
        [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
    Day.WaitFor("the receiver",
                [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
    Day.Wait(5);
  }
  void WalkWithPhoneLocked(double north) {
    Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, north);
    Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
  }
  const PositionAccuracyManager& AccuracyManager = SingletonOf<PositionAccuracyManager>();
};

TEST_F(CalibrationsWithReceiver, NewReceiverCorrectsUserPosition) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, calibration);
  WalkWithPhoneLocked(110);
  UseReceiver();
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, Day.Phone().Walk->ToGeo(Day.PhonePose().Position)), 0.5);
}

// The user drags the map to the right position, but then walks on with the phone locked before confirming it.
TEST_F(CalibrationsWithReceiver, ReceiverReplacesManualPositionAfterWalk) {
  UseReceiver();
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  DragMapToUser(Day, *calibration.Controller->Placemarks->MapPositionController,
                calibration.Controller->RectTransformer());
  WalkWithPhoneLocked(70);
  ConfirmCalibration(Day, calibration);
  EXPECT_LT(UserPositionError(Day), 0.5);
}

// The user drags the map, then cancels the calibration or taps the button that moves the map back to the measured
// position. The dragged position must not be used.
TEST_F(CalibrationsWithReceiver, CancelledCalibrationIgnoresDraggedPosition) {
  UseReceiver();
  ConfirmCalibration(Day, OpenCalibration(Day));
  for (const bool isCalibrationCancelled : {true, false}) {
    SCOPED_TRACE(isCalibrationCancelled);
    WalkWithPhoneLocked(isCalibrationCancelled ? 70 : 110);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    const Vector2 mapCentre(calibration.Controller->RectTransformer().ScalingTransform->Position());
    Day.DragFinger(mapCentre, mapCentre + Vector2(150, 0));
    isCalibrationCancelled ? calibration.CloseButtonClicked() : calibration.GpsButtonClicked();
    Day.Wait(3);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, Day.Phone().Walk->ToGeo(Day.PhonePose().Position)), 0.5);
  }
}

// Below a bridge, there are no satellites, and relocalisation fails. So the receiver's last fix is outdated and must be
// ignored.
TEST_F(CalibrationsWithReceiver, IgnoresFixesFromBeforeFailedRelocalisation) {
  UseReceiver();
  for (const bool isRotatingMap : {false, true}) {
    SCOPED_TRACE(isRotatingMap);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    DragMapToUser(Day, *calibration.Controller->Placemarks->MapPositionController,
                  calibration.Controller->RectTransformer());
    if (isRotatingMap) calibration.ConfirmPositionButtonClicked(), Day.Wait(2);
    Day.Phone().Walk->SetSkyCovered(true);
    Day.Phone().Ar->LostPoseMode = LostPose::Estimated;
    Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::InsufficientFeatures);
    Day.WalkTo(3, Day.PhonePose().Position.z + 8);
    Day.Phone().Ar->FailRelocalisation();
    Day.Wait(1);
    ConfirmCalibration(Day, calibration);
    EXPECT_TRUE(AccuracyManager.IsPositionUncertain());
    Day.Phone().Walk->SetSkyCovered(false);
    Day.Wait(5);
  }
}

// The receiver is in the van, far from the user. While the screen "Adjust" is open, the application notices the
// distance between scene and receiver. The user's correction must override the receiver.
TEST_F(CalibrationsWithReceiver, ManualAdjustmentOverridesDistantReceiver) {
  UseReceiver();
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  WalkWithPhoneLocked(52);
  Day.Phone().Walk->SetReceiversLeftBehind(true);
  WalkWithPhoneLocked(60);
  Day.Wait(3);
  Day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(8);
  EXPECT_TRUE(AccuracyManager.HasSceneDrifted());
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, -20});
  Day.Wait(3);
  EXPECT_LT(UserPositionError(Day), 0.5);
  EXPECT_FALSE(AccuracyManager.HasSceneDrifted());
}

// The user has moved the scene to a wrong place by hand, and tracking is lost for a moment. The button "Adjust" must
// correct the scene by the receiver.
TEST_F(CalibrationsWithReceiver, CarriedReceiverCorrectsWrongAdjustment) {
  UseReceiver();
  ConfirmCalibration(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  Day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(1);
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, 8});
  Day.TriggerEvent(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
  Day.Wait(15);
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  Day.Wait(0.5);
  Day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  Day.Wait(3);
  EXPECT_TRUE(AccuracyManager.HasSceneDrifted());
  Day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  Day.Wait(3);
  EXPECT_LT(UserPositionError(Day), 0.5);
}

// Tracking has not noticed a drive, so the scene is 300 m away from its true position. The map must still show the
// user's true position. Dragging the map must correct the scene.
TEST_F(Calibrations, MapShowsUserCorrectlyDespiteDisplacedScene) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  ConfirmCalibration(Day, calibration);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  Day.Wait(20);
  Day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.Wait(1);
  auto& mapManager = *FindComponent<MapManager>();
  const auto& mapPlacemarks = *mapManager.Object().GetInChildren<MapPlacemarkProvider>();
  const auto mapPositionError = [&] {
    return GeoCoordinate::Distance(mapPlacemarks.MapPositionController->GetCurrentGeoCoordinates(),
                                   Day.Phone().Walk->ToGeo(Day.PhonePose().Position));
  };
  const auto adjustMap = [&](const std::function<void()>& dragMap) {
    Day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the adjustment", [&] { return mapManager.CurrentState() == MapState::Adjustment; });
    Day.Wait(1);
    EXPECT_LT(mapPositionError(), 5);
    dragMap();
    mapManager.CloseAdjustCalibrationButtonClicked();
    Day.WaitFor("its end", [&] { return mapManager.CurrentState() == MapState::Default; });
  };
  EXPECT_LT(mapPositionError(), 5);
  adjustMap([] {});
  const auto& accuracyManager = SingletonOf<PositionAccuracyManager>();
  EXPECT_TRUE(accuracyManager.IsPositionUncertain());
  mapManager.UserPositionButtonClicked();
  EXPECT_LT(mapPositionError(), 5);

  adjustMap([&] { DragMapToUser(Day, *mapPlacemarks.MapPositionController, *mapPlacemarks.RectTransformer); });
  EXPECT_FALSE(accuracyManager.IsSceneUncertain());
  Day.TriggerEvent(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  Day.WaitFor("the scene", [&] { return Day.IsSceneLoaded(); });
  Day.Wait(1);
  EXPECT_EQ(Day.FindSceneError(), "");
}

void CoverOrUncoverLens(RandomDay& day, Dice& dice) {
  using enum ArNotTrackingReason;
  day.Phone().Ar->SetTrackingLoss(dice.OneOf<ArNotTrackingReason>({None, InsufficientLight}));
  day.Wait(1);
}

// Covers or uncovers the lens. In half of the cases, the user then walks on.
void CoverLensAndWalk(RandomDay& day, Dice& dice) {
  CoverOrUncoverLens(day, dice);
  const double north = day.PhonePose().Position.z;
  if (dice.TossCoin()) day.WalkTo(3, north + dice.Between(8, 15) * (north < 70 ? 1 : -1));
}

// Corrects the scene on the screen "Adjust" without reading any message, and taps the tick.
void AdjustInAHurry(RandomDay& day, Dice& dice) {
  CoverLensAndWalk(day, dice);
  day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  CoverOrUncoverLens(day, dice);
  TurnSceneByHand(day);
  CoverOrUncoverLens(day, dice);
  MoveSceneByHand(day);
  CoverOrUncoverLens(day, dice);
  FindComponent<AdjustmentCalibrationMenuController>()->CloseButtonClicked();
  day.WaitFor("the scene", [&] { return day.IsSceneLoaded(); });
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  day.Wait(1);
}

// Calibrates without reading any message. The lens may be covered at any time, for example because the user starts in a
// dark van. The user sets position and heading once, and taps "Done" until the screen closes.
void CalibrateInAHurry(RandomDay& day, Dice& dice) {
  MobileCalibrationManager& calibration = OpenCalibration(day);
  CoverLensAndWalk(day, dice);
  DragMapToUser(day, *calibration.Controller->Placemarks->MapPositionController,
                calibration.Controller->RectTransformer());
  CoverLensAndWalk(day, dice);
  calibration.ConfirmPositionButtonClicked();
  day.Wait(2);  // until the map has stopped rotating
  AlignMapWithStreet(day, calibration);
  CoverLensAndWalk(day, dice);
  const int sceneLoadsBefore = day.SceneLoadCount();
  calibration.DoneButtonClicked();
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  day.Wait(1);
  if (day.MainScene().CurrentState() == MainSceneState::Calibration) calibration.DoneButtonClicked();
  day.WaitFor("the scene", [&] { return day.SceneLoadCount() > sceneLoadsBefore && day.IsSceneLoaded(); });
  day.Wait(1);
}

TEST(CalibrationDayTest, SceneIsCorrectOrUserIsWarned) {
  RunForSeeds([](std::uint64_t seed) {
    Dice dice(seed);
    // Between houses, the phone's positions have errors of some metres, and a car nearby disturbs the compass.
    RandomDay day({.LocationServiceTraits = "6 0.5 1",
                   .CompassErrorDegrees = 12,
                   .IsCalibrationUnattended = false,
                   .SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::Internal; }});
    for (int i = 0; i < 5; ++i) {
      CalibrateInAHurry(day, dice);
      day.ExpectNoUnnoticedError();
      if (dice.TossCoin()) AnswerPhoneCall(day);  // the scene may now be in the wrong place
      AdjustInAHurry(day, dice);
      day.ExpectNoUnnoticedError();
    }
  });
}

// Without the location service, the compass does not work either. The user corrects nothing by hand.
TEST_F(Calibrations, SceneIsUncertainWithoutLocationService) {
  Day.Phone().Permissions->SetPermissionAnswer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  ConfirmCalibration(Day, OpenCalibration(Day));
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain());
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
}

}  // namespace
}  // namespace plom
