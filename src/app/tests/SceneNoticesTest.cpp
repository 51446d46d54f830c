// What the user is told of the scene, for as long as it holds.
#include <gtest/gtest.h>

#include "AdjustmentCalibrationMenuController.h"
#include "DataCollectionMenuController.h"
#include "DataCollectionUtils.h"
#include "Hints.h"
#include "IPlacemarkSelector.h"
#include "IPlacemarksManager.h"
#include "Localisation.h"
#include "LocateUser.h"
#include "MapManager.h"
#include "MobileCalibrationManager.h"
#include "MobileInfocardController.h"
#include "NotificationController.h"
#include "PositionAccuracyManager.h"
#include "RandomDay.h"
#include "Scene.h"
#include "SceneManager.h"
#include "TemplatesCacheProvider.h"

namespace plom {
namespace {

// The terms of those that stay, and of the advice behind them.
std::string Told() {
  const auto find = [](const std::string& text, auto fits, std::initializer_list<const char*> terms) {
    for (const char* term : terms)
      if (fits(text, Localise(std::string("SystemMessages/") + term))) return std::string(term);
    return std::string();
  };
  std::string told;
  for (const auto* toast : FindComponents<NotificationController>()) {
    if (!toast->IsPermanent) continue;
    const std::string text = toast->NotificationText->Text();
    told += find(text, [](const auto& all, const auto& part) { return all.starts_with(part); },
                 {"tracking_lost", "too_dark", "scene_drifted_away", "scene_may_stand_elsewhere", "scene_may_be_turned",
                  "partial_success", "receiver_is_silent", "receiver_is_elsewhere", "receiver_is_poor",
                  "pole_does_not_fit", "location_is_off", "ground_is_unknown", "layers_are_off"});
    const std::string advice =
        find(text, [](const auto& all, const auto& part) { return all.ends_with(part); },
             {"adjust_scene", "recalibrate_scene", "move_scene", "turn_scene", "turn_scene_here", "find_other_receiver",
              "switch_receiver_on", "check_pole", "show_layers", "finish_first"});
    if (!advice.empty()) told += ": " + advice;
  }
  return told;
}

void ChooseSource(RandomDay& day, GnssMode mode) {
  day.Choose([&](ApplicationOptionsViewModel& options) { options.GnssMode = mode; });
}

// From where he has left it, and goes on with it.
void FetchReceiver(RandomDay& day) {
  day.WalkTo(3, 40);
  day.Phone().Walk->LeaveReceivers(false);
  day.WalkTo(3, 50);
  day.Wait(3);
  EXPECT_EQ(Told(), "");
  EXPECT_EQ(day.FindFault(), "");
}

TEST(SceneNotices, WhoSkipsTheCalibrationIsToldUntilHeHasMovedAndTurnedTheScene) {
  RandomDay day({.Location = "60 0.5 1", .IsCalibrationUnattended = false});  // too poor to tell
  day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
  ChooseSource(day, GnssMode::Internal);
  day.Wait(1);
  FindComponent<MobileCalibrationManager>()->SkipButtonClicked();
  day.WaitFor("the scene", [&] { return day.Main().CurrentState() == MainSceneState::Scene; });
  day.Wait(3);
  EXPECT_EQ(Told(), "");  // a short message tells it first
  day.Wait(3);
  constexpr const char* ELSEWHERE = "scene_may_stand_elsewhere: recalibrate_scene";  // no drag would end that
  EXPECT_EQ(Told(), ELSEWHERE);
  day.Wait(60);
  EXPECT_EQ(Told(), ELSEWHERE);

  day.Raise(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
  day.Raise(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  day.Wait(0.5);
  EXPECT_EQ(Told(), ELSEWHERE);
  day.Main().TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
  day.Wait(1);
  EXPECT_EQ(Told(), "");
  day.Main().TriggerEvent(MainSceneEvent::HideMainMenuRequested);
  day.Wait(1);
  day.Phone().Ar->Lose(ArNotTrackingReason::InsufficientLight);
  day.Wait(2);
  EXPECT_EQ(Told(), "too_dark");
  day.Phone().Ar->Lose(ArNotTrackingReason::None);
  day.Wait(1);

  day.Raise(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  auto& adjustment = SingletonOf<AdjustmentCalibrationMenuController>();
  adjustment.OnHeightAdjustmentDone.Invoke(10);
  adjustment.OnRotationAdjustmentDone.Invoke(0);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "scene_may_stand_elsewhere: finish_first");
  adjustment.OnPositionAdjustmentDone.Invoke({0, 0, 1});
  day.Wait(0.5);
  EXPECT_EQ(Told(), "scene_may_be_turned: turn_scene_here");
  adjustment.OnRotationAdjustmentDone.Invoke(2);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
}

// A screen that closes by itself says nothing, and neither does he while a fix has him elsewhere. What a compass
// clearly contradicts he has not seen, however he leaves the screen.
TEST(SceneNotices, WhoFindsAllRightSaysSoByTheTick) {
  RandomDay day({.Location = "0.03 0.4 1"});
  day.Begin();
  ChooseSource(day, GnssMode::Internal);
  day.Wait(5);
  auto& accuracy = SingletonOf<PositionAccuracyManager>();
  const auto adjust = [&](bool isTicked, float turnedInCall = 0) {
    day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    TruePose pose = day.Pose();
    pose.HeadingDegrees += turnedInCall;
    day.Hold(pose);
    day.Phone().Ar->ChangeOrigin();
    day.Wait(3);
    day.Raise(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
    if (isTicked) SingletonOf<AdjustmentCalibrationMenuController>().CloseButtonClicked();
    day.WaitFor("the scene", [&] { return day.Main().CurrentState() == MainSceneState::Scene; });
    return !accuracy.IsPositionUncertain() && !accuracy.IsHeadingUncertain();
  };
  EXPECT_FALSE(adjust(false));
  EXPECT_TRUE(adjust(true));
  EXPECT_TRUE(adjust(true, 15));
  EXPECT_FALSE(adjust(true, 40));
  EXPECT_FALSE(accuracy.IsPositionUncertain());
  day.Wait(12);
  EXPECT_EQ(Told(), "scene_may_be_turned: turn_scene");
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 20.0f, true);
  EXPECT_FALSE(adjust(true));
  EXPECT_TRUE(accuracy.IsPositionUncertain());
}

TEST(SceneNotices, WhatIsMissingIsToldUntilItIsThere) {
  RandomDay day;
  day.Begin();
  EXPECT_EQ(Told(), "");
  day.Organisation().Fail({.Path = "inradius", .Status = 503});
  day.Phone().Links->LinkReceived.Invoke(
      "dranokplom://open?action=signin&token=teams&company-slug=acme&team-slug=south");
  day.Wait(60);
  EXPECT_EQ(Told(), "partial_success");

  // Also where he looks at the pictures of a street.
  GeoCoordinate street = SingletonOf<IUserLocationManager>().GetUserLocation();
  street.Latitude += 0.01;
  day.Raise(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  FindComponent<MapManager>()->OnStreetViewRequested.Invoke(street);
  day.WaitFor("the pictures", [&] { return day.Main().CurrentState() == MainSceneState::StreetView; });
  day.Wait(30);
  EXPECT_EQ(Told(), "partial_success");
  day.Organisation().ClearFaults();
  day.WaitFor("the team's records", [] { return Told().empty(); });
}

// Pipes that stick to the glass are worse than a card that is covered.
TEST(SceneNotices, WhoGoesToAThingWithItsCardOpenIsToldOfALostScene) {
  RandomDay day;
  day.Begin();
  SingletonOf<IPlacemarkSelector>().SelectPlacemark(SingletonOf<IPlacemarksManager>().GetAllPlacemasks().front());
  day.WaitFor("the card", [] { return FindComponent<MobileInfocardController>() != nullptr; });
  day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  day.Wait(2);
  EXPECT_EQ(Told(), "tracking_lost");
  day.Phone().Ar->Lose(ArNotTrackingReason::None);
  day.Wait(1);
  EXPECT_EQ(Told(), "");
}

TEST(SceneNotices, WhatIsMissingTakesTurnsWithWhatStandsWrong) {
  RandomDay day;
  day.Begin();
  day.Organisation().Fail({.Path = "inradius", .Status = 503});
  day.Phone().Links->LinkReceived.Invoke(
      "dranokplom://open?action=signin&token=teams&company-slug=acme&team-slug=south");
  day.Wait(60);
  SingletonOf<PositionAccuracyManager>().MarkSceneUncertain();
  ChooseSource(day, GnssMode::Internal);
  std::map<std::string, int> seconds;
  day.Wait(5);
  for (int second = 0; second < 40; ++second) {
    ++seconds[Told()];
    day.Wait(1);
  }
  ASSERT_EQ(seconds.size(), 2u);
  for (const auto& [told, shown] : seconds) EXPECT_NEAR(shown, 20, 2) << told;
}

// The terrain's service may be away all day.
TEST(SceneNotices, AGroundThatNobodyKnowsHidesNothingElse) {
  RandomDay day({.Choose = [](ApplicationOptions& options) { options.GnssMode = GnssMode::Internal; }});
  for (const char* path : {"/tiledata/", "/elevation/"}) day.Organisation().Fail({.Path = path, .Status = 503});
  day.WaitFor("the notice", [] { return Told() == "ground_is_unknown"; });
  SingletonOf<PositionAccuracyManager>().MarkSceneUncertain();
  day.WaitFor("the other one", [] { return Told().starts_with("scene_may_"); });
  day.WaitFor("the notice again", [] { return Told() == "ground_is_unknown"; });
}

// A call comes while he draws a pipe: there is neither "Adjust" nor a menu.
TEST(SceneNotices, WhoIsAtWorkIsToldToFinishFirst) {
  RandomDay day({.Location = "4 0.5 1"});
  day.Begin();
  ChooseSource(day, GnssMode::Internal);
  day.Wait(15);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  day.Wait(6);
  EXPECT_EQ(Told(), "scene_may_stand_elsewhere: adjust_scene");
  day.Raise(MainSceneEvent::DataCollectionRequested, MainSceneState::DataCollection);
  day.WaitFor("the templates", [] { return SingletonOf<TemplatesCacheProvider>().IsTemplatesLoaded("acme", "north"); });
  day.Wait(1);
  TemplatesSelectionController& selection = *FindComponent<DataCollectionMenuController>()->Selection;
  selection.Header->ShowSearchInputfield();
  selection.Header->SearchInput->SetText("Water main");
  day.Wait(1);
  selection.Content->FindChild("Water main")->Get<Button>()->Click();
  day.Wait(2);
  EXPECT_EQ(Told(), "scene_may_stand_elsewhere: finish_first");
}

// At the next site he would drag it a hundred metres, five at a time.
TEST(SceneNotices, AdjustIsNamedOnlyWhereItEndsTheMatter) {
  RandomDay day({.Location = "4 0.5 1"});
  day.Begin();
  ChooseSource(day, GnssMode::Internal);
  day.Wait(15);
  const auto toldWhenOff = [&](float metres) {
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
    day.Wait(6);
    const std::string told = Told();
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * -metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionReliable();
    day.Wait(1);
    return told;
  };
  EXPECT_EQ(toldWhenOff(3), "scene_may_stand_elsewhere: adjust_scene");
  EXPECT_EQ(toldWhenOff(120), "scene_may_stand_elsewhere: recalibrate_scene");
}

// His receiver only checks the scene, which strays 10 cm with each metre. He does as he is told.
TEST(SceneNotices, WhoseReceiverFindsTheSceneElsewhereSetsItRightByOneTouch) {
  RandomDay day({.Sideways = 0.1, .Choose = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.Begin();
  day.WalkTo(3, 70);
  day.Wait(20);
  EXPECT_EQ(Told(), "scene_drifted_away: adjust_scene");
  day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(1);
  EXPECT_EQ(Told(), "");
  EXPECT_EQ(day.FindFault(), "");
}

// A receiver tells the place alone, and on its way the car has turned, too.
TEST(SceneNotices, WhomACarHasTurnedIsToldSoThoughOneTouchSetsThePlaceRight) {
  RandomDay day(
      {.Choose = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalWithPrecissionDetection; }});
  day.Begin();
  auto& scene = SingletonOf<ISceneManager>();
  scene.RotateSceneRoot(60);
  scene.TranslateSceneRoot(RIGHT * 40.0f, true);
  day.WaitFor("the notice", [] { return Told() == "scene_drifted_away: adjust_scene"; });
  day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(6);
  EXPECT_EQ(Told(), "scene_may_be_turned: turn_scene");
}

TEST(SceneNotices, WhoBeginsOnTheMapReadsHisOrganisationsDisclaimer) {
  RandomDay day({.Choose = [](ApplicationOptions& options) { options.StartState = StartState::Map; }});
  day.WaitFor("the map", [&] { return day.Main().CurrentState() == MainSceneState::Map; });
  day.WaitFor("the disclaimer", [] { return FindComponent<DisclaimerController>() != nullptr; });
}

// Its heights are half as exact again as its places, and count where the scene follows them.
TEST(SceneNotices, AReceiverWithoutCorrectionsIsTold) {
  for (const auto& [noise, hasHeights, told] : {std::tuple(0.3, true, ""),
                                                {0.4, true, "receiver_is_poor"},
                                                {0.4, false, ""},
                                                {0.8, false, "receiver_is_poor"}}) {
    RandomDay day({.Noise = noise, .Choose = [&, hasHeights = hasHeights](ApplicationOptions& options) {
                     options.IsGnssElevationEnabled = hasHeights;
                   }});
    day.Begin();
    day.Wait(15);
    EXPECT_EQ(Told(), told) << noise;
  }
}

// The options still say how high yesterday's pole was.
TEST(SceneNotices, APoleThatDoesNotFitIsToldToWhoStandsStill) {
  RandomDay day;
  day.Begin();
  const auto choosePole = [&](float height) {
    day.Choose([&](ApplicationOptionsViewModel& options) {
      options.IsFixedHeightEnabled = true;
      options.ElevationPole = ElevationPole{.IsEnabled = true, .Height = height};
    });
  };
  choosePole(day.Pose().Position.y + 0.4f);
  day.WalkTo(3, 45);
  EXPECT_EQ(Told(), "");
  day.Wait(12);
  EXPECT_EQ(Told(), "pole_does_not_fit: check_pole");
  day.WalkTo(3, 40);
  EXPECT_EQ(Told(), "pole_does_not_fit: check_pole");
  choosePole(day.Pose().Position.y);
  day.Wait(1);
  EXPECT_EQ(Told(), "");
  day.Wait(15);
  EXPECT_EQ(Told(), "");

  // It stands on the bare pipe in a trench, and the street stays above.
  day.WalkTo(5, 69);
  day.WalkTo(9, 69);
  TruePose pose = day.Pose();
  pose.Position.y -= 1.2f;
  day.Hold(pose);
  day.Wait(12);
  EXPECT_EQ(Told(), "");
  EXPECT_EQ(day.FindFault(), "");
}

TEST(SceneNotices, AMissingLocationIsToldOverTheMapToo) {
  RandomDay day({.Location = "0.02 0 5\nsilence location 30 1000 off"});
  day.Begin();
  day.Wait(30);
  EXPECT_EQ(Told(), "");  // his receiver tells the place
  ChooseSource(day, GnssMode::Internal);
  day.WaitFor("the notice", [] { return Told() == "location_is_off"; });
  for (int i = 0; i < 100; ++i) {  // while the service is tried again and again
    day.Wait(0.2);
    ASSERT_EQ(Told(), "location_is_off") << i;
  }
  day.Raise(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "location_is_off");
  day.Raise(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  day.Raise(MainSceneEvent::ReportRequested, MainSceneState::Reporting);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
}

// A bare street reads as "dig away".
TEST(SceneNotices, WhoHasSwitchedAllLayersOffIsToldUntilOneIsOn) {
  RandomDay day;
  day.Begin();
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> shown = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {});
  day.Wait(1);
  EXPECT_EQ(Told(), "layers_are_off: show_layers");
  layers.SetActiveLayersForGroup(LayersGroup::All, {shown.front()});
  day.Wait(1);
  EXPECT_EQ(Told(), "");
}

// He has laid it into the van. Where the scene follows it, he is still known to be elsewhere.
TEST(SceneNotices, AReceiverThatIsLeftBehindIsToldAndNotBelieved) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(mode));
    RandomDay day({.Receiver = "", .Choose = [&](ApplicationOptions& options) { options.GnssMode = mode; }});
    day.Begin();
    day.WalkTo(3, 40);
    day.Wait(2);
    day.Phone().Walk->LeaveReceivers(true);
    day.WalkTo(3, 60);
    day.Wait(15);
    EXPECT_EQ(Told(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindFault() == "", mode != GnssMode::ExternalOnly);
    const GeoCoordinate place = day.Phone().Walk->ToGeo(day.Pose().Position);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 0.3);
    EXPECT_FALSE(DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>()).IsValid())
        << "objects would lie at the van";

    SingletonOf<PositionAccuracyManager>().SetPositionState(AccuracyState::ErrorAccuracy);
    day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    day.WaitFor("the screen", [&] { return day.Main().CurrentState() == MainSceneState::AdjustCalibration; });
    day.Raise(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
    EXPECT_EQ(day.FindFault() == "", mode != GnssMode::ExternalOnly);

    FetchReceiver(day);
  }
}

// It lies in the van, and he has unlocked the phone at the trench. Whether he ever had it with him there nobody knows.
TEST(SceneNotices, AReceiverThatWasFoundElsewhereVouchesForNothingUntilHeCarriesIt) {
  RandomDay day({.Choose = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
  day.Begin();
  day.WalkTo(3, 40);
  day.Phone().Walk->LeaveReceivers(true);
  day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  day.WalkTo(3, 60);
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
  for (const double north : {66, 60, 64, 60}) {
    SCOPED_TRACE(north);
    day.WalkTo(3, north);
    day.Wait(3);
    EXPECT_EQ(Told(), "receiver_is_elsewhere");
    EXPECT_EQ(LocateUser().Source, LocationSource::None);
  }
  ChooseSource(day, GnssMode::Internal);
  day.Wait(15);
  ChooseSource(day, GnssMode::ExternalOnly);
  day.Wait(15);
  EXPECT_EQ(Told(), "receiver_is_elsewhere");

  FetchReceiver(day);
}

// He measures something else with it. What the user photographs meanwhile lies where he stands.
TEST(SceneNotices, AReceiverThatAColleagueTakesAwayIsToldAndNotBelieved) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(mode));
    RandomDay day({.Choose = [&](ApplicationOptions& options) { options.GnssMode = mode; }});
    day.Begin();
    day.WalkTo(3, 40);
    TruePose pole = day.Pose();
    for (int i = 0; i < 15 * 20; ++i) {
      pole.Position.z += 1.2f / 15;
      day.Phone().Walk->CarryReceivers(pole);
      day.Wait(1.0 / 15);
    }
    day.Wait(10);
    EXPECT_EQ(Told(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindFault() == "", mode != GnssMode::ExternalOnly);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, day.Phone().Walk->ToGeo(day.Pose().Position)), 1.5);
  }
}

// It has set its map right, and nobody has moved.
TEST(SceneNotices, AReceiverIsNotMissedOnceTrackingLeaps) {
  RandomDay day;
  day.Begin();
  day.WalkTo(3, 40);
  day.Phone().Ar->Jump({0, 0, 8});
  day.Wait(2);
  EXPECT_EQ(Told(), "");
}

// Else what he photographs there goes on record at the van.
TEST(SceneNotices, WhereHeIsWithoutHisReceiverIsKnownAlsoOnceTrackingLeaps) {
  RandomDay day({.Choose = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
  day.Begin();
  day.WalkTo(3, 40);
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 60);
  day.Phone().Ar->Jump({0, 0, 0.4f});
  day.Wait(2);
  EXPECT_EQ(Told(), "receiver_is_elsewhere");
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, day.Phone().Walk->ToGeo(day.Pose().Position)), 0.3);
}

// He has driven on, and tracking has noticed nothing. At the next site he gets out, and the receiver stays in the van.
TEST(SceneNotices, ASceneThatWasLeftBehindIsDoubtedAlsoOnceTheReceiverIsLeft) {
  RandomDay day({.Receiver = "", .Choose = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.Begin();
  day.WalkTo(3, 40);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  day.WaitFor("the notice", [] {
    return Told() == "scene_drifted_away: adjust_scene" || Told() == "scene_drifted_away: recalibrate_scene";
  });
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 60);
  day.Wait(15);
  EXPECT_EQ(Told(), "scene_drifted_away: recalibrate_scene");
  const GeoCoordinate place = day.Phone().Walk->ToGeo(day.Pose().Position);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 0.3);
}

// He comes back to the van with the phone in his pocket, drives on and unlocks it at the next site.
TEST(SceneNotices, WhoseReceiverStaysInTheVanIsKnownToBeAtTheNextSite) {
  RandomDay day({.Receiver = "", .Choose = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.Begin();
  day.WalkTo(3, 20);
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 40);
  day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  day.WalkTo(3, 20);
  day.Phone().Walk->LeaveReceivers(false);
  day.WalkTo(3, 170);
  const GeoCoordinate place = day.Phone().Walk->ToGeo(day.Pose().Position);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 1);  // as the map shows him on his way
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 1);
}

// The phone's own positions are too poor to find that the scene has stayed with the receiver.
TEST(SceneNotices, WhoGivesUpAReceiverThatHeHasLeftIsToldWhereItHasLeftTheScene) {
  RandomDay day({.Receiver = "", .Location = "60 0.5 1"});
  day.Begin();
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 40);
  day.Wait(3);
  ChooseSource(day, GnssMode::Internal);
  day.Wait(15);
  EXPECT_TRUE(Told().starts_with("scene_may_stand_")) << Told();
}

TEST(SceneNotices, AReceiverThatIsSilentWhileItsUserWalksIsTold) {
  RandomDay day;
  day.Begin();
  day.Phone().Walk->CoverSky(true);
  day.WalkTo(3, 40);
  EXPECT_EQ(Told(), "");
  day.WalkTo(3, 70);
  EXPECT_EQ(Told(), "receiver_is_silent: find_other_receiver");
  ChooseSource(day, GnssMode::Internal);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
  ChooseSource(day, GnssMode::ExternalOnly);
  day.WalkTo(3, 30);
  EXPECT_EQ(Told(), "receiver_is_silent: find_other_receiver");
  day.Phone().Walk->CoverSky(false);
  day.Wait(15);
  EXPECT_EQ(Told(), "");
}

}  // namespace
}  // namespace plom
