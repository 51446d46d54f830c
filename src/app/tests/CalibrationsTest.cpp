// A user who calibrates by himself, at one site after the other.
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
  if (day.HasScene()) day.Raise(MainSceneEvent::RecalibrationRequested, MainSceneState::Calibration);
  day.WaitFor("the calibration", [] {
    const auto* calibration = FindComponent<MobileCalibrationManager>();
    return calibration && calibration->CurrentState() == CalibrationStep::MapPositionCalibration;
  });
  return *FindComponent<MobileCalibrationManager>();
}

void Confirm(RandomDay& day, MobileCalibrationManager& calibration) {
  const int loads = day.LoadCount();
  calibration.ConfirmPositionButtonClicked();
  day.Wait(2);  // until the map is turned
  calibration.DoneButtonClicked();
  day.WaitFor("the scene", [&] { return day.LoadCount() > loads && day.HasScene(); });
  day.Wait(1);
}

double MetresOff(RandomDay& day) {
  return GeoCoordinate::Distance(SingletonOf<UserLocationManager>().GetUserLocation(),
                                 day.Phone().Walk->ToGeo(day.Pose().Position));
}

void Drag(RandomDay& day, const Vector2& from, const Vector2& to) {
  using enum TouchPhase;
  for (const auto& [phase, place] : {std::pair(Began, from), std::pair(Moved, to), std::pair(Ended, to)})
    day.Phone().Touches->Put(0, phase, place);
  day.Wait(0.5);
}

// Until the place where he stands lies in the middle.
void DragHere(RandomDay& day, const IMapPositionController& places, const MapTransformer& map) {
  const Vector2 middle(map.ScalingTransform->Position());
  Drag(day, middle, middle + Vector2(60, 0));  // it takes some way until the map follows
  const Vector2 here = places.GeoToLocalCoordinates(day.Phone().Walk->ToGeo(day.Pose().Position));
  Drag(day, Vector2(map.TranslationTransform->ToWorld(Vector3(here, 0))), middle);
}

// Until it lies as the street does.
void TurnMap(RandomDay& day, const MobileCalibrationManager& calibration) {
  constexpr float PIVOT_BELOW = 200;  // canvas units
  const MapTransformer& map = calibration.Controller->RectTransformer();
  const float turn = std::remainder(day.Pose().HeadingDegrees - map.RotationTransform->LocalEuler().z, 360.0f);
  const Vector2 middle(map.ScalingTransform->Position());
  const float way = -PIVOT_BELOW * std::tan(glm::radians(turn)) * CanvasOf(map.Object())->ScaleFactor();
  Drag(day, middle, middle + Vector2(way, 0));
}

void AnswerCall(RandomDay& day) {
  day.Sleep(20, true);
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
}

struct Calibrations : ::testing::Test {
  // The phone knows its own place to a metre, and there is no receiver.
  explicit Calibrations(const char* location = "1 0.5 1", double compass = 0)
      : Day({.Location = location, .Compass = compass, .IsCalibrationUnattended = false}) {
    Day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
    Day.Choose([](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::Internal; });
    Day.Main().TriggerEvent(MainSceneEvent::SceneCalibrationCancelRequested);
    Day.WaitFor("the map", [&] { return Day.Main().CurrentState() == MainSceneState::Map; });
    Day.Main().TriggerEvent(MainSceneEvent::CloseMapRequested);
  }
  RandomDay Day;
};

TEST_F(Calibrations, WhoCalibratesSeesTheStreetAloneAndHasHisSceneBackIfHeGivesUp) {
  const auto isSeen = [] {
    return std::pair(SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().IsActive(),
                     FindObject("/StaticObjects")->FindChild("WorldDirections")->IsActive());
  };
  MobileCalibrationManager& first = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, first);
  EXPECT_EQ(isSeen(), std::pair(true, true));
  Day.Wait(5);
  const auto requests = Day.Organisation().Requests().size();
  for (const auto giveUp :
       {&MobileCalibrationManager::CloseButtonClicked, &MobileCalibrationManager::SkipButtonClicked}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    EXPECT_EQ(isSeen(), std::pair(false, false));
    (calibration.*giveUp)();
    Day.WaitFor("the scene", [&] { return Day.HasScene(); });
    EXPECT_EQ(isSeen(), std::pair(true, true));
    Day.Wait(5);
  }
  EXPECT_LT(MetresOff(Day), 5);
  for (std::size_t i = requests; i < Day.Organisation().Requests().size(); ++i)
    EXPECT_EQ(Day.Organisation().Requests()[i].Target.find("inradius"), std::string::npos);
}

TEST_F(Calibrations, WhoOpensALinkInOneThatBeganOnTheMapAndGivesBothUpIsBackThere) {
  Confirm(Day, OpenCalibration(Day));
  Day.Raise(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.Raise(MainSceneEvent::RecalibrationRequested, MainSceneState::Calibration);
  Day.Raise(MainSceneEvent::SignInByDeepLinkRequested, MainSceneState::AddingNewCompanyAtTheCalibration);
  Day.Raise(MainSceneEvent::CanceledAddingNewCompany, MainSceneState::Calibration);
  Day.Wait(1);
  FindComponent<MobileCalibrationManager>()->CloseButtonClicked();
  Day.WaitFor("the map", [&] { return Day.Main().CurrentState() == MainSceneState::Map; });
}

// He opens it with the phone in his hanging hand.
TEST_F(Calibrations, TheGroundLiesAsFarBelowThePhoneAsAtTheEndOfTheCalibration) {
  for (const bool isCorrected : {true, false}) {
    SCOPED_TRACE(isCorrected);
    Day.Choose(
        [&](ApplicationOptionsViewModel& options) { options.IsAutoVerticalDriftAdjustmentEnabled = isCorrected; });
    const TruePose upright = Day.Pose();
    TruePose pose = upright;
    pose.Position.y = 0.7f;
    Day.Hold(pose);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    Day.Hold(upright);
    Confirm(Day, calibration);
    EXPECT_EQ(Day.FindFault(5), "");
  }
}

// He trusts the compass, and looks round while he compares the map with the street.
TEST_F(Calibrations, WhoTurnsHimselfBeforeHeIsDoneHasTheSceneTurnedRightly) {
  for (const float degrees : {3.5f, 60.0f}) {
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const int loads = Day.LoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    TruePose pose = Day.Pose();
    pose.HeadingDegrees += degrees;
    Day.Hold(pose);
    Day.Wait(0.15);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.LoadCount() > loads && Day.HasScene(); });
    EXPECT_NEAR(std::remainder(SingletonOf<UserLocationManager>().GetUserRotation() - pose.HeadingDegrees, 360.0), 0,
                0.5);
    pose.HeadingDegrees -= degrees;
    Day.Hold(pose);
  }
}

// The phone repeats the place where he was before.
TEST_F(Calibrations, TheMapGoesAlongBelowABridge) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Day.Phone().Walk->CoverSky(true);
  Day.WalkTo(3, 60);
  Confirm(Day, calibration);
  EXPECT_LT(MetresOff(Day), 5);
}

// It is dark there, too, and tracking has guessed his way.
TEST_F(Calibrations, WhatHeRecordsBelowABridgeLiesThereAlsoWhileTheSceneIsInDoubt) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  Day.Phone().Walk->CoverSky(true);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  Day.WalkTo(3, 60);
  Day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 5);
}

// He locks the phone, drives on and unlocks it. Some seconds pass until it knows where it is.
TEST_F(Calibrations, AtTheNextSiteTheMapIsWhereHeIs) {
  MobileCalibrationManager& first = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, first);
  EXPECT_LT(MetresOff(Day), 5);
  for (const bool isOpenMeanwhile : {false, true}) {
    SCOPED_TRACE(isOpenMeanwhile);
    const auto driveOn = [&] {
      Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
      Day.Phone().Walk->CoverSky(true);
      Day.WalkTo(3, isOpenMeanwhile ? 27 : 110);
      Day.Phone().Ar->ChangeOrigin();
    };
    if (!isOpenMeanwhile) driveOn();
    Day.Wait(3);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    if (isOpenMeanwhile) driveOn();
    Day.Wait(3);
    Day.Phone().Walk->CoverSky(false);
    Day.Wait(5);
    Confirm(Day, calibration);
    EXPECT_LT(MetresOff(Day), 5);
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());
  }
}

// Whoever keeps a record of his looks for better news five times a second, in any frame.
TEST_F(Calibrations, WhatHeHasRecordedAtTheNextSiteStaysThere) {
  Confirm(Day, OpenCalibration(Day));
  Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  Day.WalkTo(3, 110);
  Day.Phone().Ar->ChangeOrigin();
  Day.Wait(8);
  const GeoCoordinate here = Day.Phone().Walk->ToGeo(Day.Pose().Position);
  double farthest = 0;
  for (int frame = 0; frame < 15; ++frame) {
    SceneObject::Create("Record")->Add<CaptureLocator>().Locate([&](const LocationEstimate& estimate, double) {
      farthest = std::max(farthest, GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), here));
    });
    Day.Wait(0.015);
  }
  Confirm(Day, OpenCalibration(Day));
  EXPECT_LT(farthest, 5);
}

// He has gone up the street with the phone locked. It takes some seconds to recognise the street.
TEST_F(Calibrations, WhatHeRecordsAsSoonAsHeHasUnlockedThePhoneLiesWhereHeIs) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  double north = 30;
  for (const LostPose pose : {LostPose::Held, LostPose::Turned, LostPose::Guessed})
    for (const double awake : {0.5, 2.0}) {
      Day.WalkTo(3, north);
      Day.Phone().Ar->LostPoseMode = pose;
      Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
      Day.WalkTo(3, north = 130 - north);
      Day.Sleep(1, true);
      Day.Wait(awake);
      const GeoCoordinate here = Day.Phone().Walk->ToGeo(Day.Pose().Position);
      const double heading = Day.Pose().HeadingDegrees;
      double metres = 0, degrees = 0;
      SceneObject::Create("Record")->Add<CaptureLocator>().Locate([&](const LocationEstimate& estimate, double told) {
        metres = GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), here);
        degrees = std::abs(std::remainder(told - heading, 360.0));
      });
      Day.Wait(2);
      Day.Phone().Ar->Lose(ArNotTrackingReason::None);
      Day.Wait(1);
      EXPECT_LT(metres, 2) << int(pose) << ", " << awake;
      EXPECT_LT(degrees, 5) << int(pose) << ", " << awake;
    }
}

struct CalibrationsBesideACar : Calibrations {
  CalibrationsBesideACar() : Calibrations("1 0.5 1", 12) {}
};

TEST_F(CalibrationsBesideACar, WhatHeHasRecordedAfterACallStaysWhileHeWalksUpTheStreet) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  AnswerCall(Day);
  const GeoCoordinate here = Day.Phone().Walk->ToGeo(Day.Pose().Position);
  double farthest = 0;
  SceneObject::Create("Record")->Add<CaptureLocator>().Locate([&](const LocationEstimate& estimate, double) {
    farthest = std::max(farthest, GeoCoordinate::Distance(estimate.Place.IgnoreAltitude(), here));
  });
  Day.WalkTo(3, 120);
  Day.WalkTo(3, 27);
  EXPECT_LT(farthest, 2);
}

// Between houses the phone errs by metres, and beside a car its compass does.
struct CalibrationsInTheCity : Calibrations {
  CalibrationsInTheCity() : Calibrations("6 0.5 1", 12) {}
};

TEST_F(CalibrationsInTheCity, WhatHeTellsByHandStands) {
  enum Call { None, WhileHeLooksForHisPlace, WhileHeTurnsTheMap };
  for (const Call call : {None, WhileHeLooksForHisPlace, WhileHeTurnsTheMap}) {
    SCOPED_TRACE(call);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(5);
    const auto& menu = *calibration.Controller;
    DragHere(Day, *menu.Placemarks->MapPositionController, menu.RectTransformer());
    if (call == WhileHeLooksForHisPlace) AnswerCall(Day);
    const int loads = Day.LoadCount();
    calibration.ConfirmPositionButtonClicked();
    Day.Wait(2);
    TurnMap(Day, calibration);
    if (call == WhileHeTurnsTheMap) {
      AnswerCall(Day);
      TurnMap(Day, calibration);
    }
    // He makes way for a car, looks up, compares, and glances aside.
    Day.WalkTo(Day.Pose().Position.x + (call == None ? 2 : -2), Day.Pose().Position.z + 2);
    TruePose pose = Day.Pose();
    pose.PitchDegrees = 5;
    pose.HeadingDegrees += 5;
    Day.Hold(pose);
    Day.Wait(5);
    calibration.DoneButtonClicked();
    Day.WaitFor("the scene", [&] { return Day.LoadCount() > loads && Day.HasScene(); });
    Day.Wait(1);
    EXPECT_EQ(Day.FindFault(), "");
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
  }
}

// As the dot does on any map: he goes on after he has placed it, and tracking may leap meanwhile.
TEST_F(CalibrationsInTheCity, HisPlaceOnTheMapGoesWithHimOnEachStep) {
  const auto goOn = [this](double metres) { Day.WalkTo(3, Day.Pose().Position.z + metres); };
  MobileCalibrationManager& first = OpenCalibration(Day);
  Day.Wait(5);
  DragHere(Day, *first.Controller->Placemarks->MapPositionController, first.Controller->RectTransformer());
  goOn(4);
  first.ConfirmPositionButtonClicked();
  Day.Wait(2);
  TurnMap(Day, first);
  Day.Phone().Ar->Jump({1, 0, 1});
  first.GoToPositionCalibration();
  Day.Wait(1);
  goOn(4);
  Confirm(Day, first);
  EXPECT_EQ(Day.FindFault(), "");
  EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneUncertain());

  // He calibrates again on his way to the next trench, in a hurry.
  MobileCalibrationManager& again = OpenCalibration(Day);
  goOn(10);
  Confirm(Day, again);
  EXPECT_LT(MetresOff(Day), 0.5);

  // The phone hangs from his hand on the way, and nobody knows how far that was: its location is switched off.
  Day.Phone().Permissions->Answer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  for (const bool isTurning : {false, true}) {
    MobileCalibrationManager& last = OpenCalibration(Day);
    DragHere(Day, *last.Controller->Placemarks->MapPositionController, last.Controller->RectTransformer());
    if (isTurning) last.ConfirmPositionButtonClicked(), Day.Wait(2);
    Day.Phone().Ar->LostPoseMode = LostPose::Guessed;
    Day.Phone().Ar->Lose(ArNotTrackingReason::InsufficientFeatures);
    goOn(8);
    Day.Phone().Ar->FailRelocalisation();
    Day.Wait(3);
    Confirm(Day, last);
    EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain()) << isTurning;
  }
}

// After a call, nobody knows any more how far from it he is.
TEST_F(Calibrations, WhatHeTellsByHandStandsAlsoWhereHisReceiverLiesInTheVan) {
  Day.Choose(
      [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
  Confirm(Day, OpenCalibration(Day));
  Day.WaitFor("the receiver", [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
  for (const bool isPhoneLocked : {false, true}) {  // on his way from there
    SCOPED_TRACE(isPhoneLocked);
    Day.WalkTo(3, 40);
    Day.Phone().Walk->LeaveReceivers(true);
    if (isPhoneLocked) Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, 60);
    if (isPhoneLocked) Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    DragHere(Day, *calibration.Controller->Placemarks->MapPositionController,
             calibration.Controller->RectTransformer());
    AnswerCall(Day);
    Confirm(Day, calibration);
    EXPECT_LT(MetresOff(Day), 0.5);
    Day.Phone().Walk->LeaveReceivers(false);
  }
}

// He lays it into the van and pockets the phone: nobody can know that he goes to the trench without it.
TEST_F(Calibrations, WhoCalibratesAwayFromHisReceiverIsNotToldToGoBackToIt) {
  Day.Choose(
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
  DragHere(Day, *calibration.Controller->Placemarks->MapPositionController, calibration.Controller->RectTransformer());
  Confirm(Day, calibration);
  const auto& accuracy = SingletonOf<PositionAccuracyManager>();
  for (const bool isCalled : {false, true}) {
    SCOPED_TRACE(isCalled);
    if (isCalled) AnswerCall(Day);
    Day.Wait(15);
    EXPECT_FALSE(accuracy.HasSceneDrifted());
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
    Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the screen", [&] { return Day.Main().CurrentState() == MainSceneState::AdjustCalibration; });
    Day.Wait(1);
    FindComponent<AdjustmentCalibrationMenuController>()->CloseButtonClicked();  // all is right
    Day.WaitFor("the scene", [&] { return Day.HasScene(); });
    EXPECT_LT(MetresOff(Day), 0.5);
    EXPECT_FALSE(accuracy.IsSceneUncertain());
  }
  AnswerCall(Day);
  MobileCalibrationManager& again = OpenCalibration(Day);
  Day.Wait(2);
  Confirm(Day, again);
  EXPECT_LT(MetresOff(Day), 0.5);
  Day.WalkTo(3, 64);
  Day.Wait(1);
  EXPECT_TRUE(SingletonOf<PhoneLocator>().IsReceiverLeftBehind());
}

// The scene is checked against his receiver.
struct CalibrationsWithReceiver : Calibrations {
  void HearReceiver() {
    Day.Choose(
        [](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; });
    Day.WaitFor("the receiver",
                [] { return SingletonOf<IGnssManager>().GetStatus() == GnssStatus::ConnectedExternal; });
    Day.Wait(5);
  }
  void GoWithPhoneInPocket(double north) {
    Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    Day.WalkTo(3, north);
    Day.Phone().Ar->ChangeOrigin();
    Day.Wait(5);
  }
  const PositionAccuracyManager& Accuracy = SingletonOf<PositionAccuracyManager>();
};

TEST_F(CalibrationsWithReceiver, OneThatIsFirstHeardAtTheNextSiteTellsWhereHeIs) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  GoWithPhoneInPocket(110);
  HearReceiver();
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
}

TEST_F(CalibrationsWithReceiver, AMapThatHeHasDraggedFollowsThemToTheNextSite) {
  HearReceiver();
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  DragHere(Day, *calibration.Controller->Placemarks->MapPositionController, calibration.Controller->RectTransformer());
  GoWithPhoneInPocket(70);
  Confirm(Day, calibration);
  EXPECT_LT(MetresOff(Day), 0.5);
}

// He has looked round on the map, and told nothing.
TEST_F(CalibrationsWithReceiver, WhoGivesUpACalibrationHasToldNoPlace) {
  HearReceiver();
  Confirm(Day, OpenCalibration(Day));
  for (const bool isGivenUp : {true, false}) {
    SCOPED_TRACE(isGivenUp);
    GoWithPhoneInPocket(isGivenUp ? 70 : 110);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    const Vector2 middle(calibration.Controller->RectTransformer().ScalingTransform->Position());
    Drag(Day, middle, middle + Vector2(150, 0));
    isGivenUp ? calibration.CloseButtonClicked() : calibration.GpsButtonClicked();
    Day.Wait(3);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, Day.Phone().Walk->ToGeo(Day.Pose().Position)), 0.5);
  }
}

// Below a bridge, where the phone hangs from his hand. What it has told before is some seconds old.
TEST_F(CalibrationsWithReceiver, OneThatHasNotSpokenSinceHisWayWasLostTellsNoPlace) {
  HearReceiver();
  for (const bool isTurning : {false, true}) {
    SCOPED_TRACE(isTurning);
    MobileCalibrationManager& calibration = OpenCalibration(Day);
    Day.Wait(2);
    DragHere(Day, *calibration.Controller->Placemarks->MapPositionController,
             calibration.Controller->RectTransformer());
    if (isTurning) calibration.ConfirmPositionButtonClicked(), Day.Wait(2);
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

// It lies in the van, and says so while he looks for a pipe by which to lay the scene right.
TEST_F(CalibrationsWithReceiver, WhoAdjustsFarFromItIsBelieved) {
  HearReceiver();
  Confirm(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  GoWithPhoneInPocket(52);
  Day.Phone().Walk->LeaveReceivers(true);
  GoWithPhoneInPocket(60);
  Day.Wait(3);
  Day.Raise(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(8);
  EXPECT_TRUE(Accuracy.HasSceneDrifted());
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, -20});
  Day.Wait(3);
  EXPECT_LT(MetresOff(Day), 0.5);
  EXPECT_FALSE(Accuracy.HasSceneDrifted());
}

// He has laid the scene wrong, and his hand was before the lens for a moment.
TEST_F(CalibrationsWithReceiver, OneThatHeHasCarriedSetsTheSceneRight) {
  HearReceiver();
  Confirm(Day, OpenCalibration(Day));
  Day.WalkTo(3, 40);
  Day.Raise(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  Day.Wait(1);
  FindComponent<AdjustmentCalibrationMenuController>()->PositionAdjuster->OnPositionAdjusted.Invoke({0, 0, 8});
  Day.Raise(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
  Day.Wait(15);
  Day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  Day.Wait(0.5);
  Day.Phone().Ar->Lose(ArNotTrackingReason::None);
  Day.Wait(3);
  EXPECT_TRUE(Accuracy.HasSceneDrifted());
  Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  Day.Wait(3);
  EXPECT_LT(MetresOff(Day), 0.5);
}

// As in a car: the street stays behind, and tracking notices nothing.
TEST_F(Calibrations, WhoOpensAdjustOnTheMapStaysThereWhereThePhoneHasHim) {
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  Day.Wait(5);
  Confirm(Day, calibration);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  Day.Wait(20);
  Day.Raise(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  Day.Wait(1);
  auto& map = *FindComponent<MapManager>();
  const auto& layer = *map.Object().GetInChildren<MapPlacemarkProvider>();
  const auto metresOff = [&] {
    return GeoCoordinate::Distance(layer.MapPositionController->GetCurrentGeoCoordinates(),
                                   Day.Phone().Walk->ToGeo(Day.Pose().Position));
  };
  const auto adjust = [&](const std::function<void()>& work) {
    Day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    Day.WaitFor("the adjustment", [&] { return map.CurrentState() == MapState::Adjustment; });
    Day.Wait(1);
    EXPECT_LT(metresOff(), 5);
    work();
    map.CloseAdjustCalibrationButtonClicked();
    Day.WaitFor("its end", [&] { return map.CurrentState() == MapState::Default; });
  };
  EXPECT_LT(metresOff(), 5);
  adjust([] {});
  const auto& accuracy = SingletonOf<PositionAccuracyManager>();
  EXPECT_TRUE(accuracy.IsPositionUncertain());
  map.UserPositionButtonClicked();
  EXPECT_LT(metresOff(), 5);

  adjust([&] { DragHere(Day, *layer.MapPositionController, *layer.RectTransformer); });
  EXPECT_FALSE(accuracy.IsSceneUncertain());
  Day.Raise(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  Day.WaitFor("the scene", [&] { return Day.HasScene(); });
  Day.Wait(1);
  EXPECT_EQ(Day.FindFault(), "");
}

// Its location is switched off, and with it the compass; he has told nothing himself.
TEST_F(Calibrations, WhatNobodyHasToldStaysInDoubt) {
  Day.Phone().Permissions->Answer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  Confirm(Day, OpenCalibration(Day));
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPositionUncertain());
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsHeadingUncertain());
}

}  // namespace
}  // namespace plom
