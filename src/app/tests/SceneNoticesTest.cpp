// What the user is told of the scene, for as long as it holds.
#include <gtest/gtest.h>

#include "AdjustmentCalibrationMenuController.h"
#include "Localisation.h"
#include "MobileCalibrationManager.h"
#include "NotificationController.h"
#include "RandomDay.h"
#include "Scene.h"

namespace plom {
namespace {

// The terms of those that stay.
std::string Told() {
  std::string told;
  for (const auto* toast : FindComponents<NotificationController>())
    if (toast->IsPermanent)
      for (const char* term : {"tracking_lost", "scene_drifted_away", "scene_may_stand_elsewhere", "partial_success",
                               "scene_may_be_turned", "receiver_is_silent"})
        if (toast->NotificationText->Text() == Localise(std::string("SystemMessages/") + term)) told += term;
  return told;
}

void ChooseSource(RandomDay& day, GnssMode mode) {
  day.Choose([&](ApplicationOptionsViewModel& options) { options.GnssMode = mode; });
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
  constexpr const char* ELSEWHERE = "scene_may_stand_elsewhere";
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
  EXPECT_EQ(Told(), "tracking_lost");
  day.Phone().Ar->Lose(ArNotTrackingReason::None);
  day.Wait(1);

  day.Raise(MainSceneEvent::OpenAdjustCalibrationRequested, MainSceneState::AdjustCalibration);
  auto& adjustment = SingletonOf<AdjustmentCalibrationMenuController>();
  adjustment.OnHeightAdjustmentDone.Invoke(10);
  adjustment.OnRotationAdjustmentDone.Invoke(0);
  day.Wait(0.5);
  EXPECT_EQ(Told(), ELSEWHERE);
  adjustment.OnPositionAdjustmentDone.Invoke({0, 0, 1});
  day.Wait(0.5);
  EXPECT_EQ(Told(), "scene_may_be_turned");
  adjustment.OnRotationAdjustmentDone.Invoke(2);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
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
  day.Organisation().Mend();
  day.WaitFor("the team's records", [] { return Told().empty(); });
}

TEST(SceneNotices, AReceiverThatIsSilentWhileItsUserWalksIsTold) {
  RandomDay day;
  day.Begin();
  day.Phone().Walk->CoverSky(true);
  day.WalkTo(3, 40);
  EXPECT_EQ(Told(), "");
  day.WalkTo(3, 70);
  EXPECT_EQ(Told(), "receiver_is_silent");
  ChooseSource(day, GnssMode::Internal);
  day.Wait(0.5);
  EXPECT_EQ(Told(), "");
  ChooseSource(day, GnssMode::ExternalOnly);
  day.WalkTo(3, 30);
  EXPECT_EQ(Told(), "receiver_is_silent");
  day.Phone().Walk->CoverSky(false);
  day.Wait(15);
  EXPECT_EQ(Told(), "");
}

}  // namespace
}  // namespace plom
