// Tests the warnings that stay visible as long as the scene, the receiver or the phone has a problem.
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

// Returns the visible warnings as "PROBLEM: ADVICE", with the keys of their texts. Ignores toasts that disappear after
// some seconds.
std::string ShownWarnings() {
  const auto findTerm = [](const std::string& text, auto matches, std::initializer_list<const char*> terms) {
    for (const char* term : terms)
      if (matches(text, Localise(std::string("SystemMessages/") + term))) return std::string(term);
    return std::string();
  };
  std::string warnings;
  for (const auto* toast : FindComponents<NotificationController>()) {
    if (!toast->IsPermanent) continue;
    const std::string text = toast->NotificationText->Text();
    warnings +=
        findTerm(text, [](const auto& all, const auto& part) { return all.starts_with(part); },
                 {"tracking_lost", "too_dark", "scene_drifted_away", "scene_may_stand_elsewhere", "scene_may_be_turned",
                  "partial_success", "receiver_is_silent", "receiver_is_elsewhere", "receiver_is_poor",
                  "pole_does_not_fit", "location_is_off", "ground_is_unknown", "layers_are_off"});
    const std::string advice =
        findTerm(text, [](const auto& all, const auto& part) { return all.ends_with(part); },
                 {"adjust_scene", "recalibrate_scene", "move_scene", "turn_scene", "turn_scene_here",
                  "find_other_receiver", "switch_receiver_on", "check_pole", "show_layers", "finish_first"});
    if (!advice.empty()) warnings += ": " + advice;
  }
  return warnings;
}

void ChangeGnssMode(RandomDay& day, GnssMode mode) {
  day.ChangeOptions([&](ApplicationOptionsViewModel& options) { options.GnssMode = mode; });
}

// The user returns to the receiver and takes it along. All warnings must disappear.
void FetchReceiver(RandomDay& day) {
  day.WalkTo(3, 40);
  day.Phone().Walk->LeaveReceivers(false);
  day.WalkTo(3, 50);
  day.Wait(3);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

TEST(SceneNotices, WarnsAfterSkippedCalibrationUntilCorrected) {
  // The phone's own positions are too inaccurate to correct the scene.
  RandomDay day({.PhoneLocation = "60 0.5 1", .IsCalibrationUnattended = false});
  day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(1);
  FindComponent<MobileCalibrationManager>()->SkipButtonClicked();
  day.WaitFor("the scene", [&] { return day.Main().CurrentState() == MainSceneState::Scene; });
  day.Wait(3);
  EXPECT_EQ(ShownWarnings(), "");  // a toast reports the problem first
  day.Wait(3);
  // The advice is a calibration, because the scene may be too far away to be moved by hand.
  constexpr const char* WRONG_PLACE = "scene_may_stand_elsewhere: recalibrate_scene";
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE);
  day.Wait(60);
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE);

  day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
  day.TriggerEvent(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE);
  day.Main().TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  day.Main().TriggerEvent(MainSceneEvent::HideMainMenuRequested);
  day.Wait(1);
  day.Phone().Ar->Lose(ArNotTrackingReason::InsufficientLight);
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "too_dark");
  day.Phone().Ar->Lose(ArNotTrackingReason::None);
  day.Wait(1);

  day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  auto& adjustment = SingletonOf<AdjustmentCalibrationMenuController>();
  adjustment.OnHeightAdjustmentDone.Invoke(10);
  adjustment.OnRotationAdjustmentDone.Invoke(0);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: finish_first");
  adjustment.OnPositionAdjustmentDone.Invoke({0, 0, 1});
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene_here");
  adjustment.OnRotationAdjustmentDone.Invoke(2);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
}

// The checkmark of the screen "Adjust" confirms the scene, except a position that a fix contradicts and a heading that
// the compass contradicts. If the screen closes automatically, nothing is confirmed.
TEST(SceneNotices, CheckmarkConfirmsUncertainScene) {
  RandomDay day({.PhoneLocation = "0.03 0.4 1"});
  day.Begin();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(5);
  auto& accuracy = SingletonOf<PositionAccuracyManager>();
  const auto adjustAfterOriginChange = [&](bool isConfirmed, float rotationDuringCall = 0) {
    day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
    TruePose pose = day.Pose();
    pose.HeadingDegrees += rotationDuringCall;
    day.MovePhoneTo(pose);
    day.Phone().Ar->ChangeOrigin();
    day.Wait(3);
    day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
    if (isConfirmed) SingletonOf<AdjustmentCalibrationMenuController>().CloseButtonClicked();
    day.WaitFor("the scene", [&] { return day.Main().CurrentState() == MainSceneState::Scene; });
    return !accuracy.IsPositionUncertain() && !accuracy.IsHeadingUncertain();
  };
  EXPECT_FALSE(adjustAfterOriginChange(false));
  EXPECT_TRUE(adjustAfterOriginChange(true));
  EXPECT_TRUE(adjustAfterOriginChange(true, 15));
  EXPECT_FALSE(adjustAfterOriginChange(true, 40));
  EXPECT_FALSE(accuracy.IsPositionUncertain());
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene");
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 20.0f, true);
  EXPECT_FALSE(adjustAfterOriginChange(true));
  EXPECT_TRUE(accuracy.IsPositionUncertain());
}

TEST(SceneNotices, WarnsUntilMissingRecordsAreLoaded) {
  RandomDay day;
  day.Begin();
  EXPECT_EQ(ShownWarnings(), "");
  day.Organisation().Fail({.Path = "inradius", .Status = 503});
  day.Phone().Links->LinkReceived.Invoke(
      "dranokplom://open?action=signin&token=teams&company-slug=acme&team-slug=south");
  day.Wait(60);
  EXPECT_EQ(ShownWarnings(), "partial_success");

  // The warning must also be shown in the street view.
  GeoCoordinate street = SingletonOf<IUserLocationManager>().GetUserLocation();
  street.Latitude += 0.01;
  day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  FindComponent<MapManager>()->OnStreetViewRequested.Invoke(street);
  day.WaitFor("the pictures", [&] { return day.Main().CurrentState() == MainSceneState::StreetView; });
  day.Wait(30);
  EXPECT_EQ(ShownWarnings(), "partial_success");
  day.Organisation().ClearFaults();
  day.WaitFor("the team's records", [] { return ShownWarnings().empty(); });
}

// The warning of lost tracking must stay visible, even if it covers a part of the info card.
TEST(SceneNotices, WarnsOfLostTrackingBesideInfoCard) {
  RandomDay day;
  day.Begin();
  SingletonOf<IPlacemarkSelector>().SelectPlacemark(SingletonOf<IPlacemarksManager>().GetAllPlacemasks().front());
  day.WaitFor("the card", [] { return FindComponent<MobileInfocardController>() != nullptr; });
  day.Phone().Ar->Lose(ArNotTrackingReason::ExcessiveMotion);
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "tracking_lost");
  day.Phone().Ar->Lose(ArNotTrackingReason::None);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
}

TEST(SceneNotices, MissingRecordsAndUncertainSceneTakeTurns) {
  RandomDay day;
  day.Begin();
  day.Organisation().Fail({.Path = "inradius", .Status = 503});
  day.Phone().Links->LinkReceived.Invoke(
      "dranokplom://open?action=signin&token=teams&company-slug=acme&team-slug=south");
  day.Wait(60);
  SingletonOf<PositionAccuracyManager>().MarkSceneUncertain();
  ChangeGnssMode(day, GnssMode::Internal);
  std::map<std::string, int> secondsByWarning;
  day.Wait(5);
  for (int second = 0; second < 40; ++second) {
    ++secondsByWarning[ShownWarnings()];
    day.Wait(1);
  }
  ASSERT_EQ(secondsByWarning.size(), 2u);
  for (const auto& [warning, count] : secondsByWarning) EXPECT_NEAR(count, 20, 2) << warning;
}

// The services for terrain and elevation may fail all day. Their warning must not hide more important ones.
TEST(SceneNotices, UnknownGroundHidesNoOtherWarning) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::Internal; }});
  for (const char* path : {"/tiledata/", "/elevation/"}) day.Organisation().Fail({.Path = path, .Status = 503});
  day.WaitFor("the notice", [] { return ShownWarnings() == "ground_is_unknown"; });
  SingletonOf<PositionAccuracyManager>().MarkSceneUncertain();
  day.WaitFor("the other one", [] { return ShownWarnings().starts_with("scene_may_"); });
  day.WaitFor("the notice again", [] { return ShownWarnings() == "ground_is_unknown"; });
}

// The form of a new pipe hides "Adjust" and the menu, so the warning must advise the user to finish the form first.
TEST(SceneNotices, AdvisesToFinishOpenForm) {
  RandomDay day({.PhoneLocation = "4 0.5 1"});
  day.Begin();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  day.Wait(6);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: adjust_scene");
  day.TriggerEvent(MainSceneEvent::DataCollectionRequested, MainSceneState::DataCollection);
  day.WaitFor("the templates", [] { return SingletonOf<TemplatesCacheProvider>().IsTemplatesLoaded("acme", "north"); });
  day.Wait(1);
  TemplatesSelectionController& selection = *FindComponent<DataCollectionMenuController>()->Selection;
  selection.Header->ShowSearchInputfield();
  selection.Header->SearchInput->SetText("Water main");
  day.Wait(1);
  selection.Content->FindChild("Water main")->Get<Button>()->Click();
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: finish_first");
}

// If the scene is far away, dragging it back would take too long, so the advice is a new calibration.
TEST(SceneNotices, AdvisesRecalibrationIfSceneIsFarAway) {
  RandomDay day({.PhoneLocation = "4 0.5 1"});
  day.Begin();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  const auto warningAtDistance = [&](float metres) {
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
    day.Wait(6);
    const std::string warnings = ShownWarnings();
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * -metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionReliable();
    day.Wait(1);
    return warnings;
  };
  EXPECT_EQ(warningAtDistance(3), "scene_may_stand_elsewhere: adjust_scene");
  EXPECT_EQ(warningAtDistance(120), "scene_may_stand_elsewhere: recalibrate_scene");
}

// The receiver only checks the scene, which drifts 10 cm per metre. The user follows the advice in the warning.
TEST(SceneNotices, AdjustCorrectsDriftedSceneByReceiver) {
  RandomDay day({.DriftSideways = 0.1, .SetOptions = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.Begin();
  day.WalkTo(3, 70);
  day.Wait(20);
  EXPECT_EQ(ShownWarnings(), "scene_drifted_away: adjust_scene");
  day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

// The receiver only measures the position. During a drive, the scene's heading has become wrong, too.
TEST(SceneNotices, WarnsOfHeadingAfterAdjustCorrectsPosition) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) {
    options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
  }});
  day.Begin();
  auto& scene = SingletonOf<ISceneManager>();
  scene.RotateSceneRoot(60);
  scene.TranslateSceneRoot(RIGHT * 40.0f, true);
  day.WaitFor("the notice", [] { return ShownWarnings() == "scene_drifted_away: adjust_scene"; });
  day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(6);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene");
}

TEST(SceneNotices, ShowsDisclaimerIfMapOpensFirst) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.StartState = StartState::Map; }});
  day.WaitFor("the map", [&] { return day.Main().CurrentState() == MainSceneState::Map; });
  day.WaitFor("the disclaimer", [] { return FindComponent<DisclaimerController>() != nullptr; });
}

// The receiver's heights have larger errors than its positions, but only matter if the scene uses them.
TEST(SceneNotices, WarnsOfInaccurateReceiver) {
  for (const auto& [noise, hasHeights, expected] : {std::tuple(0.3, true, ""),
                                                    {0.4, true, "receiver_is_poor"},
                                                    {0.4, false, ""},
                                                    {0.8, false, "receiver_is_poor"}}) {
    RandomDay day({.ReceiverNoise = noise, .SetOptions = [&, hasHeights = hasHeights](ApplicationOptions& options) {
                     options.IsGnssElevationEnabled = hasHeights;
                   }});
    day.Begin();
    day.Wait(15);
    EXPECT_EQ(ShownWarnings(), expected) << noise;
  }
}

// The options still have the height of yesterday's pole. The height is only checked while the user stands still.
TEST(SceneNotices, WarnsOfWrongPoleHeight) {
  RandomDay day;
  day.Begin();
  const auto choosePole = [&](float height) {
    day.ChangeOptions([&](ApplicationOptionsViewModel& options) {
      options.IsFixedHeightEnabled = true;
      options.ElevationPole = ElevationPole{.IsEnabled = true, .Height = height};
    });
  };
  choosePole(day.Pose().Position.y + 0.4f);
  day.WalkTo(3, 45);
  EXPECT_EQ(ShownWarnings(), "");
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "pole_does_not_fit: check_pole");
  day.WalkTo(3, 40);
  EXPECT_EQ(ShownWarnings(), "pole_does_not_fit: check_pole");
  choosePole(day.Pose().Position.y);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "");

  // The height on the pole is also right if the pole stands in a trench.
  day.WalkTo(5, 69);
  day.WalkTo(9, 69);
  TruePose pose = day.Pose();
  pose.Position.y -= 1.2f;
  day.MovePhoneTo(pose);
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

TEST(SceneNotices, WarnsIfLocationServiceIsOff) {
  RandomDay day({.PhoneLocation = "0.02 0 5\nsilence location 30 1000 off"});
  day.Begin();
  day.Wait(30);
  EXPECT_EQ(ShownWarnings(), "");  // the receiver is used, which needs no location service
  ChangeGnssMode(day, GnssMode::Internal);
  day.WaitFor("the notice", [] { return ShownWarnings() == "location_is_off"; });
  for (int i = 0; i < 100; ++i) {  // while the service is restarted again and again
    day.Wait(0.2);
    ASSERT_EQ(ShownWarnings(), "location_is_off") << i;
  }
  day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "location_is_off");
  day.TriggerEvent(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  day.TriggerEvent(MainSceneEvent::ReportRequested, MainSceneState::Reporting);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
}

// If all layers are hidden, no pipes are visible, and somebody might start to dig.
TEST(SceneNotices, WarnsIfAllLayersAreOff) {
  RandomDay day;
  day.Begin();
  auto& layers = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> activeLayers = layers.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layers.SetActiveLayersForGroup(LayersGroup::All, {});
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "layers_are_off: show_layers");
  layers.SetActiveLayersForGroup(LayersGroup::All, {activeLayers.front()});
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
}

// The user has left the receiver in the van. The user's position is known, even if the scene follows the receiver.
TEST(SceneNotices, IgnoresReceiverThatWasLeftBehind) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(mode));
    RandomDay day({.ReceiverFlags = "", .SetOptions = [&](ApplicationOptions& options) { options.GnssMode = mode; }});
    day.Begin();
    day.WalkTo(3, 40);
    day.Wait(2);
    day.Phone().Walk->LeaveReceivers(true);
    day.WalkTo(3, 60);
    day.Wait(15);
    EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindSceneError() == "", mode != GnssMode::ExternalOnly);
    const GeoCoordinate place = day.Phone().Walk->ToGeo(day.Pose().Position);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 0.3);
    EXPECT_FALSE(DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>()).IsValid())
        << "new objects would be saved at the van";

    SingletonOf<PositionAccuracyManager>().SetPositionState(AccuracyState::ErrorAccuracy);
    day.Main().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    day.WaitFor("the screen", [&] { return day.Main().CurrentState() == MainSceneState::AdjustCalibration; });
    day.TriggerEvent(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
    EXPECT_EQ(day.FindSceneError() == "", mode != GnssMode::ExternalOnly);

    FetchReceiver(day);
  }
}

// The receiver is in the van, and the user has unlocked the phone at the trench. The distance to the van is
// unknown.
TEST(SceneNotices, IgnoresDistantReceiverUntilUserCarriesIt) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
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
    EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
    EXPECT_EQ(LocateUser().Source, LocationSource::None);
  }
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  ChangeGnssMode(day, GnssMode::ExternalOnly);
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");

  FetchReceiver(day);
}

// While a colleague carries the receiver, the user's position must stay right, for example for photos.
TEST(SceneNotices, IgnoresReceiverThatColleagueTakesAway) {
  for (const GnssMode mode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(mode));
    RandomDay day({.SetOptions = [&](ApplicationOptions& options) { options.GnssMode = mode; }});
    day.Begin();
    day.WalkTo(3, 40);
    TruePose pole = day.Pose();
    for (int i = 0; i < 15 * 20; ++i) {
      pole.Position.z += 1.2f / 15;
      day.Phone().Walk->CarryReceivers(pole);
      day.Wait(1.0 / 15);
    }
    day.Wait(10);
    EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindSceneError() == "", mode != GnssMode::ExternalOnly);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, day.Phone().Walk->ToGeo(day.Pose().Position)), 1.5);
  }
}

// Tracking has corrected its map, but neither user nor receiver has moved, so there must be no warning.
TEST(SceneNotices, JumpCausesNoReceiverWarning) {
  RandomDay day;
  day.Begin();
  day.WalkTo(3, 40);
  day.Phone().Ar->Jump({0, 0, 8});
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "");
}

// The receiver is in the van when tracking jumps. Photos must not be saved with the van's position.
TEST(SceneNotices, JumpKeepsUserPositionWithoutReceiver) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
  day.Begin();
  day.WalkTo(3, 40);
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 60);
  day.Phone().Ar->Jump({0, 0, 0.4f});
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, day.Phone().Walk->ToGeo(day.Pose().Position)), 0.3);
}

// During a drive, tracking has not noticed the movement. At the next site, the user leaves the receiver in the van.
TEST(SceneNotices, DriftWarningStaysAfterReceiverIsLeftBehind) {
  RandomDay day({.ReceiverFlags = "", .SetOptions = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.Begin();
  day.WalkTo(3, 40);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  day.WaitFor("the notice", [] {
    return ShownWarnings() == "scene_drifted_away: adjust_scene" ||
           ShownWarnings() == "scene_drifted_away: recalibrate_scene";
  });
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 60);
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "scene_drifted_away: recalibrate_scene");
  const GeoCoordinate place = day.Phone().Walk->ToGeo(day.Pose().Position);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 0.3);
}

// The user returns to the receiver in the van while tracking is lost, drives on, and unlocks the phone at the next
// site.
TEST(SceneNotices, FindsUserAtNextSiteAfterDrive) {
  RandomDay day({.ReceiverFlags = "", .SetOptions = [](ApplicationOptions& options) {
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
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 1);  // the receiver has moved with the user
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Place, place), 1);
}

// The scene has stayed with the receiver. The phone's own positions are too inaccurate to show that it is wrong.
TEST(SceneNotices, WarnsAfterSwitchFromReceiverLeftBehind) {
  RandomDay day({.ReceiverFlags = "", .PhoneLocation = "60 0.5 1"});
  day.Begin();
  day.Phone().Walk->LeaveReceivers(true);
  day.WalkTo(3, 40);
  day.Wait(3);
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  EXPECT_TRUE(ShownWarnings().starts_with("scene_may_stand_")) << ShownWarnings();
}

TEST(SceneNotices, WarnsIfReceiverSendsNothingDuringWalk) {
  RandomDay day;
  day.Begin();
  day.Phone().Walk->CoverSky(true);
  day.WalkTo(3, 40);
  EXPECT_EQ(ShownWarnings(), "");
  day.WalkTo(3, 70);
  EXPECT_EQ(ShownWarnings(), "receiver_is_silent: find_other_receiver");
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
  ChangeGnssMode(day, GnssMode::ExternalOnly);
  day.WalkTo(3, 30);
  EXPECT_EQ(ShownWarnings(), "receiver_is_silent: find_other_receiver");
  day.Phone().Walk->CoverSky(false);
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "");
}

}  // namespace
}  // namespace plom
