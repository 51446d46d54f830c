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
  const auto findTextKey = [](const std::string& text, auto matches, std::initializer_list<const char*> textKeys) {
    for (const char* textKey : textKeys)
      if (matches(text, Localise(std::string("SystemMessages/") + textKey))) return std::string(textKey);
    return std::string();
  };
  std::string warnings;
  for (const auto* toast : FindComponents<NotificationController>()) {
    if (!toast->IsPermanent) continue;
    const std::string toastText = toast->NotificationText->Text();
    warnings += findTextKey(
        toastText, [](const auto& all, const auto& part) { return all.starts_with(part); },
        {"tracking_lost", "too_dark", "scene_drifted_away", "scene_may_stand_elsewhere", "scene_may_be_turned",
         "partial_success", "receiver_is_silent", "receiver_is_elsewhere", "receiver_is_poor", "pole_does_not_fit",
         "location_is_off", "ground_is_unknown", "layers_are_off"});
    const std::string adviceKey =
        findTextKey(toastText, [](const auto& all, const auto& part) { return all.ends_with(part); },
                    {"adjust_scene", "recalibrate_scene", "move_scene", "turn_scene", "turn_scene_here",
                     "find_other_receiver", "switch_receiver_on", "check_pole", "show_layers", "finish_first"});
    if (!adviceKey.empty()) warnings += ": " + adviceKey;
  }
  return warnings;
}

void ChangeGnssMode(RandomDay& day, GnssMode gnssMode) {
  day.ChangeOptions([&](ApplicationOptionsViewModel& options) { options.GnssMode = gnssMode; });
}

// The user returns to the receiver and takes it along. All warnings must disappear.
void FetchReceiver(RandomDay& day) {
  day.WalkTo(3, 40);
  day.Phone().Walk->SetReceiversLeftBehind(false);
  day.WalkTo(3, 50);
  day.Wait(3);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

TEST(SceneNotices, WarnsAfterSkippedCalibrationUntilAdjustment) {
  // The phone's own positions are too inaccurate to correct the scene.
  RandomDay day({.LocationServiceTraits = "60 0.5 1", .IsCalibrationUnattended = false});
  day.WaitFor("the calibration", [] { return FindComponent<MobileCalibrationManager>() != nullptr; });
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(1);
  FindComponent<MobileCalibrationManager>()->SkipButtonClicked();
  day.WaitFor("the scene", [&] { return day.MainScene().CurrentState() == MainSceneState::Scene; });
  day.Wait(3);
  EXPECT_EQ(ShownWarnings(), "");  // at first, only a temporary toast reports the problem
  day.Wait(3);
  // The advice is a calibration, because the scene may be too far away to be moved by hand.
  constexpr const char* WRONG_PLACE_WARNING = "scene_may_stand_elsewhere: recalibrate_scene";
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE_WARNING);
  day.Wait(60);
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE_WARNING);

  day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
  day.TriggerEvent(MainSceneEvent::SceneRequested, MainSceneState::Scene);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), WRONG_PLACE_WARNING);
  day.MainScene().TriggerEvent(MainSceneEvent::ShowMainMenuRequested);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  day.MainScene().TriggerEvent(MainSceneEvent::HideMainMenuRequested);
  day.Wait(1);
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::InsufficientLight);
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "too_dark");
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  day.Wait(1);

  day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  auto& adjustmentMenu = SingletonOf<AdjustmentCalibrationMenuController>();
  adjustmentMenu.OnHeightAdjustmentDone.Invoke(10);
  adjustmentMenu.OnRotationAdjustmentDone.Invoke(0);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: finish_first");
  adjustmentMenu.OnPositionAdjustmentDone.Invoke({0, 0, 1});
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene_here");
  adjustmentMenu.OnRotationAdjustmentDone.Invoke(2);
  day.Wait(0.5);
  EXPECT_EQ(ShownWarnings(), "");
}

// The check mark on the screen "Adjust" confirms the scene. But:
// - If a fix contradicts the position, nothing is confirmed.
// - If the compass contradicts the heading, only the position is confirmed.
// - If the screen closes automatically, nothing is confirmed.
TEST(SceneNotices, CheckmarkConfirmsUncertainScene) {
  RandomDay day({.LocationServiceTraits = "0.03 0.4 1"});
  day.WaitForScene();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(5);
  auto& accuracyManager = SingletonOf<PositionAccuracyManager>();
  // Returns true if the scene counts as reliable after the adjustment.
  const auto adjustAfterOriginChange = [&](bool isConfirmed, float rotationDuringCall = 0) {
    day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
    TruePose pose = day.PhonePose();
    pose.HeadingDegrees += rotationDuringCall;
    day.MovePhoneTo(pose);
    day.Phone().Ar->ChangeOrigin();
    day.Wait(3);
    day.TriggerEvent(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
    if (isConfirmed) SingletonOf<AdjustmentCalibrationMenuController>().CloseButtonClicked();
    day.WaitFor("the scene", [&] { return day.MainScene().CurrentState() == MainSceneState::Scene; });
    return !accuracyManager.IsPositionUncertain() && !accuracyManager.IsHeadingUncertain();
  };
  EXPECT_FALSE(adjustAfterOriginChange(false));
  EXPECT_TRUE(adjustAfterOriginChange(true));
  EXPECT_TRUE(adjustAfterOriginChange(true, 15));
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 0.3f, true);  // the company tolerates up to 0.5 m
  EXPECT_TRUE(adjustAfterOriginChange(true));
  EXPECT_FALSE(adjustAfterOriginChange(true, 40));
  EXPECT_FALSE(accuracyManager.IsPositionUncertain());
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene");
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 20.0f, true);
  EXPECT_FALSE(adjustAfterOriginChange(true));
  EXPECT_TRUE(accuracyManager.IsPositionUncertain());
}

TEST(SceneNotices, WarnsUntilMissingRecordsAreLoaded) {
  RandomDay day;
  day.WaitForScene();
  EXPECT_EQ(ShownWarnings(), "");
  day.Server().AddFault({.Path = "inradius", .Status = 503});
  day.Phone().DeepLinks->LinkReceived.Invoke(
      "dranokplom://open?action=signin&token=teams&company-slug=acme&team-slug=south");
  day.Wait(60);
  EXPECT_EQ(ShownWarnings(), "partial_success");

  // The warning of missing records must also be visible in the street view.
  GeoCoordinate panoramaLocation = SingletonOf<IUserLocationManager>().GetUserLocation();
  panoramaLocation.Latitude += 0.01;
  day.TriggerEvent(MainSceneEvent::OpenMapRequested, MainSceneState::Map);
  FindComponent<MapManager>()->OnStreetViewRequested.Invoke(panoramaLocation);
  day.WaitFor("the pictures", [&] { return day.MainScene().CurrentState() == MainSceneState::StreetView; });
  day.Wait(30);
  EXPECT_EQ(ShownWarnings(), "partial_success");
  day.Server().ClearFaults();
  day.WaitFor("the team's records", [] { return ShownWarnings().empty(); });
}

// The warning of lost tracking must stay visible, even if it covers a part of the info card.
TEST(SceneNotices, WarnsOfLostTrackingBesideInfoCard) {
  RandomDay day;
  day.WaitForScene();
  SingletonOf<IPlacemarkSelector>().SelectPlacemark(SingletonOf<IPlacemarksManager>().GetAllPlacemasks().front());
  day.WaitFor("the card", [] { return FindComponent<MobileInfocardController>() != nullptr; });
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "tracking_lost");
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::None);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
}

TEST(SceneNotices, ShowsTwoWarningsAlternately) {
  RandomDay day;
  day.WaitForScene();
  day.Server().AddFault({.Path = "inradius", .Status = 503});
  day.Phone().DeepLinks->LinkReceived.Invoke(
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
  for (const auto& [warning, seconds] : secondsByWarning) EXPECT_NEAR(seconds, 20, 2) << warning;
}

// The services for terrain and elevation may fail all day. The warning of the unknown ground must not hide more
// important ones.
TEST(SceneNotices, GroundWarningHidesNoOtherWarning) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::Internal; }});
  for (const char* servicePath : {"/tiledata/", "/elevation/"})
    day.Server().AddFault({.Path = servicePath, .Status = 503});
  day.WaitFor("the notice", [] { return ShownWarnings() == "ground_is_unknown"; });
  SingletonOf<PositionAccuracyManager>().MarkSceneUncertain();
  day.WaitFor("the other one", [] { return ShownWarnings().starts_with("scene_may_"); });
  day.WaitFor("the notice again", [] { return ShownWarnings() == "ground_is_unknown"; });
}

// The form of a new pipe hides "Adjust" and the menu, so the warning must advise the user to finish the form first.
TEST(SceneNotices, WarningAdvisesToFinishOpenForm) {
  RandomDay day({.LocationServiceTraits = "4 0.5 1"});
  day.WaitForScene();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
  day.Wait(6);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: adjust_scene");
  day.TriggerEvent(MainSceneEvent::DataCollectionRequested, MainSceneState::DataCollection);
  day.WaitFor("the templates", [] { return SingletonOf<TemplatesCacheProvider>().IsTemplatesLoaded("acme", "north"); });
  day.Wait(1);
  TemplatesSelectionController& templateSelection = *FindComponent<DataCollectionMenuController>()->TemplateMenu;
  templateSelection.Header->ShowSearchInputfield();
  templateSelection.Header->SearchInput->SetText("Water main");
  day.Wait(1);
  templateSelection.Content->FindChild("Water main")->Get<Button>()->Click();
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "scene_may_stand_elsewhere: finish_first");
}

// If the scene is far away, dragging it back would take too long, so the advice is a new calibration. The advice must
// not change because the phone's fixes are inaccurate.
TEST(SceneNotices, AdvisesRecalibrationIfSceneIsFarAway) {
  RandomDay day({.LocationServiceTraits = "4 0.5 1"});
  day.WaitForScene();
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  const auto findWarningAtDistance = [&](float metres, double waitSeconds) {
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionUncertain();
    day.Wait(waitSeconds);
    const std::string warnings = ShownWarnings();
    SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * -metres, true);
    SingletonOf<PositionAccuracyManager>().MarkPositionReliable();
    day.Wait(1);
    return warnings;
  };
  EXPECT_EQ(findWarningAtDistance(3, 60), "scene_may_stand_elsewhere: adjust_scene");
  EXPECT_EQ(findWarningAtDistance(120, 6), "scene_may_stand_elsewhere: recalibrate_scene");
}

// The receiver only checks the scene. Tracking drifts 10 cm per metre, so the user is warned, and follows the advice to
// tap "Adjust".
TEST(SceneNotices, AdjustButtonCorrectsDriftedScene) {
  RandomDay day({.TrackingDriftSideways = 0.1, .SetOptions = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.WaitForScene();
  day.WalkTo(3, 70);
  day.Wait(20);
  EXPECT_EQ(ShownWarnings(), "scene_drifted_away: adjust_scene");
  day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

// After a drive, the scene has a wrong position and a wrong heading. The receiver only measures the position.
TEST(SceneNotices, WarnsOfWrongHeadingAfterPositionCorrection) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) {
    options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
  }});
  day.WaitForScene();
  auto& scene = SingletonOf<ISceneManager>();
  scene.RotateSceneRoot(60);
  scene.TranslateSceneRoot(RIGHT * 40.0f, true);
  day.WaitFor("the notice", [] { return ShownWarnings() == "scene_drifted_away: adjust_scene"; });
  day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
  day.Wait(6);
  EXPECT_EQ(ShownWarnings(), "scene_may_be_turned: turn_scene");
}

TEST(SceneNotices, ShowsDisclaimerIfMapOpensFirst) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.StartState = StartState::Map; }});
  day.WaitFor("the map", [&] { return day.MainScene().CurrentState() == MainSceneState::Map; });
  day.WaitFor("the disclaimer", [] { return FindComponent<DisclaimerController>() != nullptr; });
}

// The receiver's heights have larger errors than its horizontal positions, but they only matter if the scene uses them.
TEST(SceneNotices, WarnsOfInaccurateReceiver) {
  for (const auto& [noiseMetres, areHeightsUsed, expectedWarning] : {std::tuple(0.3, true, ""),
                                                                     {0.4, true, "receiver_is_poor"},
                                                                     {0.4, false, ""},
                                                                     {0.8, false, "receiver_is_poor"}}) {
    RandomDay day({.ReceiverNoiseMetres = noiseMetres,
                   .SetOptions = [&, areHeightsUsed = areHeightsUsed](ApplicationOptions& options) {
                     options.IsGnssElevationEnabled = areHeightsUsed;
                   }});
    day.WaitForScene();
    day.Wait(15);
    EXPECT_EQ(ShownWarnings(), expectedWarning) << noiseMetres;
  }
}

// The options still have the height of yesterday's pole. The application only checks this height while the user stands
// still.
TEST(SceneNotices, WarnsOfWrongPoleHeight) {
  RandomDay day;
  day.WaitForScene();
  const auto setPoleHeight = [&](float height) {
    day.ChangeOptions([&](ApplicationOptionsViewModel& options) {
      options.IsFixedHeightEnabled = true;
      options.ElevationPole = ElevationPole{.IsEnabled = true, .Height = height};
    });
  };
  setPoleHeight(day.PhonePose().Position.y + 0.4f);
  day.WalkTo(3, 45);
  EXPECT_EQ(ShownWarnings(), "");
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "pole_does_not_fit: check_pole");
  day.WalkTo(3, 40);
  EXPECT_EQ(ShownWarnings(), "pole_does_not_fit: check_pole");
  setPoleHeight(day.PhonePose().Position.y);
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "");

  // The right pole height must cause no warning in a trench, either.
  day.WalkTo(5, 69);
  day.WalkTo(9, 69);
  TruePose pose = day.PhonePose();
  pose.Position.y -= 1.2f;
  day.MovePhoneTo(pose);
  day.Wait(12);
  EXPECT_EQ(ShownWarnings(), "");
  EXPECT_EQ(day.FindSceneError(), "");
}

TEST(SceneNotices, WarnsIfLocationServiceIsOff) {
  RandomDay day({.LocationServiceTraits = "0.02 0 5\nsilence location 30 1000 off"});
  day.WaitForScene();
  day.Wait(30);
  EXPECT_EQ(ShownWarnings(), "");  // the external receiver needs no location service
  ChangeGnssMode(day, GnssMode::Internal);
  day.WaitFor("the notice", [] { return ShownWarnings() == "location_is_off"; });
  for (int i = 0; i < 100; ++i) {  // the application restarts the service again and again, but the warning must stay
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
  day.WaitForScene();
  auto& layersManager = SingletonOf<ISceneLayersManager>();
  const std::vector<Guid> activeLayers = layersManager.GetSceneLayersOptions().ActiveSceneLayers(LayersGroup::All);
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {});
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "layers_are_off: show_layers");
  layersManager.SetActiveLayersForGroup(LayersGroup::All, {activeLayers.front()});
  day.Wait(1);
  EXPECT_EQ(ShownWarnings(), "");
}

// The user has left the receiver in the van. The application must know the user's position, even if the scene follows
// the receiver.
TEST(SceneNotices, IgnoresReceiverThatWasLeftBehind) {
  for (const GnssMode gnssMode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(gnssMode));
    RandomDay day(
        {.ReceiverFlags = "", .SetOptions = [&](ApplicationOptions& options) { options.GnssMode = gnssMode; }});
    day.WaitForScene();
    day.WalkTo(3, 40);
    day.Wait(2);
    day.Phone().Walk->SetReceiversLeftBehind(true);
    day.WalkTo(3, 60);
    day.Wait(15);
    EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindSceneError() == "", gnssMode != GnssMode::ExternalOnly);
    const GeoCoordinate trueUserLocation = day.Phone().Walk->ToGeo(day.PhonePose().Position);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, trueUserLocation), 0.3);
    EXPECT_FALSE(DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>()).IsValid())
        << "new objects would be saved at the van";

    SingletonOf<PositionAccuracyManager>().SetPositionState(AccuracyState::ErrorAccuracy);
    day.MainScene().TriggerEvent(MainSceneEvent::AdjustCalibrationRequested);
    day.WaitFor("the screen", [&] { return day.MainScene().CurrentState() == MainSceneState::AdjustCalibration; });
    day.TriggerEvent(MainSceneEvent::CloseAdjustCalibrationRequested, MainSceneState::Scene);
    EXPECT_EQ(day.FindSceneError() == "", gnssMode != GnssMode::ExternalOnly);

    FetchReceiver(day);
  }
}

// The receiver is in the van, and the user has unlocked the phone at the trench. The distance to the van is unknown, so
// the receiver must not be used.
TEST(SceneNotices, IgnoresDistantReceiverUntilUserCarriesIt) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
  day.WaitForScene();
  day.WalkTo(3, 40);
  day.Phone().Walk->SetReceiversLeftBehind(true);
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  day.WalkTo(3, 60);
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
  for (const double metresNorth : {66, 60, 64, 60}) {
    SCOPED_TRACE(metresNorth);
    day.WalkTo(3, metresNorth);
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
  for (const GnssMode gnssMode : {GnssMode::ExternalOnly, GnssMode::ExternalWithPrecissionDetection}) {
    SCOPED_TRACE(ToText(gnssMode));
    RandomDay day({.SetOptions = [&](ApplicationOptions& options) { options.GnssMode = gnssMode; }});
    day.WaitForScene();
    day.WalkTo(3, 40);
    TruePose receiverPose = day.PhonePose();
    for (int i = 0; i < 15 * 20; ++i) {
      receiverPose.Position.z += 1.2f / 15;
      day.Phone().Walk->MoveReceiversTo(receiverPose);
      day.Wait(1.0 / 15);
    }
    day.Wait(10);
    EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
    EXPECT_EQ(day.FindSceneError() == "", gnssMode != GnssMode::ExternalOnly);
    EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, day.Phone().Walk->ToGeo(day.PhonePose().Position)), 1.5);
  }
}

// Tracking has corrected its map, but neither user nor receiver has moved, so there must be no warning.
TEST(SceneNotices, TrackingJumpCausesNoReceiverWarning) {
  RandomDay day;
  day.WaitForScene();
  day.WalkTo(3, 40);
  day.Phone().Ar->JumpPositionBy({0, 0, 8});
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "");
}

// The receiver is in the van when tracking jumps. Photos must not be saved with the van's position.
TEST(SceneNotices, IgnoresDistantReceiverAfterTrackingJump) {
  RandomDay day({.SetOptions = [](ApplicationOptions& options) { options.GnssMode = GnssMode::ExternalOnly; }});
  day.WaitForScene();
  day.WalkTo(3, 40);
  day.Phone().Walk->SetReceiversLeftBehind(true);
  day.WalkTo(3, 60);
  day.Phone().Ar->JumpPositionBy({0, 0, 0.4f});
  day.Wait(2);
  EXPECT_EQ(ShownWarnings(), "receiver_is_elsewhere");
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, day.Phone().Walk->ToGeo(day.PhonePose().Position)), 0.3);
}

// Tracking has not noticed a drive, so the user is warned that the scene is in the wrong place. Then the user leaves
// the receiver in the van.
TEST(SceneNotices, DriftWarningStaysAfterReceiverIsLeftBehind) {
  RandomDay day({.ReceiverFlags = "", .SetOptions = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.WaitForScene();
  day.WalkTo(3, 40);
  SingletonOf<ISceneManager>().TranslateSceneRoot(RIGHT * 300.0f, true);
  day.WaitFor("the notice", [] {
    return ShownWarnings() == "scene_drifted_away: adjust_scene" ||
           ShownWarnings() == "scene_drifted_away: recalibrate_scene";
  });
  day.Phone().Walk->SetReceiversLeftBehind(true);
  day.WalkTo(3, 60);
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "scene_drifted_away: recalibrate_scene");
  const GeoCoordinate trueUserLocation = day.Phone().Walk->ToGeo(day.PhonePose().Position);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, trueUserLocation), 0.3);
}

// The user returns to the receiver in the van while tracking is lost, drives on, and unlocks the phone at the next
// site. The receiver must give the user's position again.
TEST(SceneNotices, ReceiverLocatesUserAgainAfterDrive) {
  RandomDay day({.ReceiverFlags = "", .SetOptions = [](ApplicationOptions& options) {
                   options.GnssMode = GnssMode::ExternalWithPrecissionDetection;
                 }});
  day.WaitForScene();
  day.WalkTo(3, 20);
  day.Phone().Walk->SetReceiversLeftBehind(true);
  day.WalkTo(3, 40);
  day.Phone().Ar->SetTrackingLoss(ArNotTrackingReason::ExcessiveMotion);
  day.WalkTo(3, 20);
  day.Phone().Walk->SetReceiversLeftBehind(false);
  day.WalkTo(3, 170);
  const GeoCoordinate trueUserLocation = day.Phone().Walk->ToGeo(day.PhonePose().Position);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, trueUserLocation), 1);  // the receiver moved with the user
  day.Phone().Ar->ChangeOrigin();
  day.Wait(5);
  EXPECT_LT(GeoCoordinate::Distance(LocateUser().Position, trueUserLocation), 1);
}

// The scene has followed a receiver that was left behind, so the scene is in the wrong place. The phone's own positions
// are too inaccurate to detect that, but the user must still be warned.
TEST(SceneNotices, WarnsAfterSwitchToInaccuratePhonePositions) {
  RandomDay day({.ReceiverFlags = "", .LocationServiceTraits = "60 0.5 1"});
  day.WaitForScene();
  day.Phone().Walk->SetReceiversLeftBehind(true);
  day.WalkTo(3, 40);
  day.Wait(3);
  ChangeGnssMode(day, GnssMode::Internal);
  day.Wait(15);
  EXPECT_TRUE(ShownWarnings().starts_with("scene_may_stand_")) << ShownWarnings();
}

TEST(SceneNotices, WarnsIfReceiverSendsNothingDuringWalk) {
  RandomDay day;
  day.WaitForScene();
  day.Phone().Walk->SetSkyCovered(true);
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
  day.Phone().Walk->SetSkyCovered(false);
  day.Wait(15);
  EXPECT_EQ(ShownWarnings(), "");
}

}  // namespace
}  // namespace plom
