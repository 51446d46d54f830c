#include "TrackingWatch.h"

#include "Camera.h"
#include "Clock.h"
#include "PlomTest.h"
#include "TestAr.h"

namespace plom {
namespace {

class TrackingWatchTest : public PlomTest {
 protected:
  TrackingWatchTest() {
    CurrentPhone().Ar = Ar;
    Session = SceneObject::Create("Session");
    Eye = SceneObject::Create("Eye", &*Session);
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();
    Watch = &Owner->Object().Add<TrackingWatch>();
    Watch->RelocalisationFailed.AddListener(&*Owner, [this] { ++Doubts; });
    Rig.RunFrames();
  }
  void Track(bool works) {
    Ar->TrackingState = works ? ArTrackingState::SessionTracking : ArTrackingState::Limited;
    Rig.RunFrames();
  }

  const std::shared_ptr<TestAr> Ar = std::make_shared<TestAr>();
  Ref<SceneObject> Session, Eye;
  Ref<TrackingWatch> Watch;
  int Doubts = 0;
};

// A receiver leads the camera eastwards while it is lost; then tracking is back.
TEST_F(TrackingWatchTest, OnceTrackingIsBackTheSessionIsWhereEverythingStandsAsBefore) {
  const struct {
    const char* What;
    float Guessed, Led, Seen;  // metres east: by the phone's own guess, by the receiver, and as tracking has it then
    bool BeginsAnew, StaysLed, IsDoubted;
  } cases[]{{"he has walked", 0, 6, 6, false, false, false},
            {"he has walked on since the receiver fell silent", 0, 6, 12, false, false, false},
            {"he has walked back since then, or tracking goes on from where it stopped", 0, 6, 0, false, true, true},
            {"he has walked nearly back since then", 0, 0.25f, -0.3f, false, true, true},
            {"he has stood still", 0, 0.08f, 0.01f, false, true, false},
            {"he has made a step", 0, 0.4f, 0.4f, false, false, false},
            {"the phone has guessed too long a way", 2.4f, -0.4f, 2, false, false, false},
            {"nobody has led him, and the phone has guessed his way", 2.4f, 0, 2.4f, false, true, true},
            {"nobody has led him, and the phone finds its place again", 2.4f, 0, 2, false, true, false},
            {"he has held his hand before the lens", 1.8f, 0, 1.8f, false, true, false},
            {"tracking has begun anew while he walked on", 0, 6, 1, true, true, false}};
  for (const auto& step : cases) {
    SCOPED_TRACE(step.What);
    Session->SetPosition(Vector3(0));
    Eye->SetLocalPosition(Vector3(0));
    Doubts = 0;
    Track(true);
    Track(false);
    EXPECT_TRUE(Watch->IsLost());
    for (int i = 1; i <= 60; ++i) {
      Eye->SetLocalPosition({step.Guessed * static_cast<float>(i) / 60, 0, 0});
      Rig.RunFrames();
    }
    EXPECT_NEAR(Watch->SecondsLost(), 60 * Rig.FRAME_SECONDS, 0.1);
    Watch->ShiftCamera({step.Led, 0, 0});
    if (step.BeginsAnew) Ar->OriginChanged.Invoke();
    Eye->SetLocalPosition({step.Seen, 0, 0});
    Track(true);
    EXPECT_FALSE(Watch->IsLost());
    EXPECT_NEAR(Session->Position().x, step.StaysLed ? step.Led : 0, 1e-4f);
    EXPECT_EQ(Doubts, step.IsDoubted);
  }
}

// It sets its map right. Who rides is as fast in each frame, also where the display shows two for one picture.
TEST_F(TrackingWatchTest, ItLeapsWhereOneFrameAloneIsTooFast) {
  std::vector<Vector3> leaps;
  Watch->Jumped.AddListener(&*Owner, [&](const Vector3& way) { leaps.push_back(way); });
  const auto go = [&](float from, float to, int framesAPicture) {  // metres a second, in ten seconds
    constexpr int FRAMES = 300;
    float way = 0;
    for (int i = 1; i <= FRAMES; ++i) {
      way += glm::mix(from, to, static_cast<float>(i) / FRAMES) * static_cast<float>(Rig.FRAME_SECONDS);
      if (i % framesAPicture == 0) Eye->SetLocalPosition(Eye->LocalPosition() + RIGHT * std::exchange(way, 0.0f));
      Rig.RunFrames();
    }
  };
  const auto leap = [&](float metres) {
    Eye->SetLocalPosition(Eye->LocalPosition() + FORWARD * metres);
    Rig.RunFrames();
  };
  Track(true);
  const double since = Watch->TrackedSince();
  for (const int framesAPicture : {1, 2}) {
    go(0, 15, framesAPicture);
    go(15, 0, framesAPicture);
  }
  for (const bool isLate : {false, true}) {  // a frame hangs for a second, and its picture may come with the next one
    if (isLate) Rig.RunFrames(1, 1);
    Eye->SetLocalPosition(Eye->LocalPosition() + RIGHT * 1.3f);
    Rig.RunFrames(1, isLate ? Rig.FRAME_SECONDS : 1);
    go(1.3f, 1.3f, 1);
  }
  leap(0.1f);  // he may have moved his hand
  EXPECT_TRUE(leaps.empty());
  const Vector3 place = Watch->PositionWithoutJumps();
  EXPECT_EQ(Watch->SteadySince(), since);

  go(1.3f, 1.3f, 1);
  leap(0.3f);
  Rig.Wait(0.3);
  leap(0.2f);
  ASSERT_EQ(leaps.size(), 2u);
  EXPECT_LT(glm::distance(Watch->PositionWithoutJumps(), place + RIGHT * 1.3f * 10.0f), 0.01f);  // he has only walked
  EXPECT_LT(glm::distance(leaps[1], FORWARD * 0.2f), 1e-4f);
  EXPECT_NEAR(Watch->SteadySince(), CurrentClock().MonotonicSeconds(), 0.1);
  EXPECT_EQ(Watch->TrackedSince(), since);  // for all else it was not lost

  Track(false);
  leap(0.4f);
  Track(true);
  EXPECT_EQ(leaps.size(), 2u);
}

// It has lost itself before it says so.
TEST_F(TrackingWatchTest, ALeapIntoTheDarkIsNoPlaceFoundAgain) {
  Track(true);
  Eye->SetLocalPosition({2.5f, 0, 0});
  Track(false);
  Track(true);
  EXPECT_EQ(Doubts, 1);
}

TEST_F(TrackingWatchTest, NobodyWaitsForAPhoneThatCannotTrack) {
  EXPECT_FALSE(Watch->IsWorthWaitingFor());
  Track(false);
  EXPECT_TRUE(Watch->IsWorthWaitingFor());
  Ar->TrackingState = ArTrackingState::Unsupported;
  Rig.RunFrames();
  EXPECT_FALSE(Watch->IsWorthWaitingFor());
}

}  // namespace
}  // namespace plom
