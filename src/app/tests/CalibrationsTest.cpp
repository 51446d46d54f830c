// A user who calibrates by himself, at one site after the other.
#include <gtest/gtest.h>

#include "MobileCalibrationManager.h"
#include "PositionAccuracyManager.h"
#include "RandomDay.h"
#include "Scene.h"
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
  const int loads = day.Loads();
  calibration.ConfirmPositionButtonClicked();
  day.Wait(2);  // until the map is turned
  calibration.DoneButtonClicked();
  day.WaitFor("the scene", [&] { return day.Loads() > loads && day.HasScene(); });
  day.Wait(1);
}

double MetresOff(RandomDay& day) {
  return GeoCoordinate::Distance(SingletonOf<UserLocationManager>().GetUserLocation(),
                                 day.Phone().Walk->ToGeo(day.Pose().Position));
}

struct Calibrations : ::testing::Test {
  // The phone knows its own place to a metre, and there is no receiver.
  Calibrations() : Day({.Location = "1 0.5 1", .IsCalibrationUnattended = false}) {
    Day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
    Day.Choose([](ApplicationOptionsViewModel& options) { options.GnssMode = GnssMode::Internal; });
    Day.Main().TriggerEvent(MainSceneEvent::SceneCalibrationCancelRequested);
    Day.WaitFor("the map", [&] { return Day.Main().CurrentState() == MainSceneState::Map; });
    Day.Main().TriggerEvent(MainSceneEvent::CloseMapRequested);
  }
  RandomDay Day;
};

TEST_F(Calibrations, WhoCalibratesSeesTheStreetAloneAndHasHisSceneBackAfterTheCross) {
  const auto isSeen = [] {
    return std::pair(SingletonOf<ISceneFrame>().GetSceneRootContainer().IsActive(),
                     FindObject("/StaticObjects")->FindChild("WorldDirections")->IsActive());
  };
  Confirm(Day, OpenCalibration(Day));
  EXPECT_EQ(isSeen(), std::pair(true, true));
  Day.Wait(5);
  const auto requests = Day.Organisation().Requests().size();
  MobileCalibrationManager& calibration = OpenCalibration(Day);
  EXPECT_EQ(isSeen(), std::pair(false, false));
  calibration.CloseButtonClicked();
  Day.WaitFor("the scene", [&] { return Day.HasScene(); });
  EXPECT_EQ(isSeen(), std::pair(true, true));
  Day.Wait(5);
  for (std::size_t i = requests; i < Day.Organisation().Requests().size(); ++i)
    EXPECT_EQ(Day.Organisation().Requests()[i].Target.find("inradius"), std::string::npos);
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
      Day.Phone().Ar->BeginAnew();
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
    EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsSceneDoubtful());
  }
}

// Its location is switched off, and he has told nothing himself.
TEST_F(Calibrations, APlaceThatNobodyHasToldStaysInDoubt) {
  Day.Phone().Permissions->Answer("ACCESS_FINE_LOCATION", false);
  Day.Wait(20);
  Confirm(Day, OpenCalibration(Day));
  EXPECT_TRUE(SingletonOf<PositionAccuracyManager>().IsPlaceDoubtful());
  EXPECT_FALSE(SingletonOf<PositionAccuracyManager>().IsHeadingDoubtful());
}

}  // namespace
}  // namespace plom
