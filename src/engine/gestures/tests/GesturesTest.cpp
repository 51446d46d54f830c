#include "Gestures.h"

#include <gtest/gtest.h>

#include "Rays.h"
#include "TouchRig.h"

namespace plom {
namespace {

const Vector2 MIDDLE(200, 400);

class Touching : public ::testing::Test {
 protected:
  TouchRig Rig;
  Ref<SceneObject> Eye = SceneObject::Create("eye");
  Ref<SceneObject> Parent = SceneObject::Create("parent");
  Ref<SceneObject> Box = SceneObject::Create("box", Parent.Get());

  void SetUp() override {
    Eye->SetTag("MainCamera");
    Eye->Add<Camera>();
    Box->SetPosition({0, 0, 3});
    Box->Add<BoxCollider>();
  }
};

TEST_F(Touching, TapsCountAndReachTheParent) {
  std::vector<int> counts;
  const auto token = Parent->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent& event, int count) {
    EXPECT_EQ(event.Hit.Target, Box);
    counts.push_back(count);
  });
  Rig.Tap(MIDDLE);
  Rig.Tap(MIDDLE);
  Rig.RunFrames(30);
  Rig.Tap(MIDDLE);
  Rig.Tap({10, 10});  // beside it
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(50, 0));
  Rig.Lift(MIDDLE);  // moved too far
  EXPECT_EQ(counts, (std::vector{1, 2, 1}));
}

TEST_F(Touching, ADragCancelsTheTapBeneathUnlessTheyAreFriends) {
  auto& tap = Box->Add<TapGesture>();
  tap.MaximumPixels = 1000;
  auto& drag = Parent->Add<TransformGesture>();
  int taps = 0, completed = 0;
  Vector2 moved(0);
  std::vector<GestureState> states;
  const auto tokens = std::vector{
      tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++taps; }),
      drag.Transformed.Subscribe([&] { moved += drag.DeltaPixels; }),
      drag.TransformCompleted.Subscribe([&] { ++completed; }),
      drag.StateChanged.Subscribe([&](GestureState now, GestureState) { states.push_back(now); }),
  };
  const auto dragOnce = [&] {
    Rig.Press(MIDDLE);
    Rig.MoveTo(MIDDLE + Vector2(0, 20));
    Rig.MoveTo(MIDDLE + Vector2(0, 50));
    Rig.Lift(MIDDLE + Vector2(0, 50));
  };
  dragOnce();
  EXPECT_EQ(taps, 0);
  EXPECT_EQ(moved, Vector2(0, 50));
  EXPECT_EQ(completed, 1);
  EXPECT_EQ(states, (std::vector{GestureState::Possible, GestureState::Began, GestureState::Changed, GestureState::Ended, GestureState::Idle}));
  tap.AddFriendly(drag);
  dragOnce();
  EXPECT_EQ(taps, 1);
}

TEST_F(Touching, TwoFingersTurnAndScale) {
  auto& transform = Box->Add<TransformGesture>();
  float turned = 0, scaled = 1;
  const auto token = transform.Transformed.Subscribe([&] {
    turned += transform.DeltaRotationDegrees;
    scaled *= transform.DeltaScale;
  });
  Rig.Put(TouchPhase::Began, MIDDLE + Vector2(-20, 0), 0);
  Rig.Put(TouchPhase::Began, MIDDLE + Vector2(20, 0), 1);
  Rig.Frame();
  Rig.Put(TouchPhase::Moved, MIDDLE + Vector2(0, -40), 0);
  Rig.Put(TouchPhase::Moved, MIDDLE + Vector2(0, 40), 1);
  Rig.Frame();
  EXPECT_NEAR(turned, 90, 0.1);
  EXPECT_NEAR(scaled, 2, 0.01);
  EXPECT_EQ(PressedFingerCount(), 2);
  Rig.Put(TouchPhase::Ended, MIDDLE, 0);
  Rig.Put(TouchPhase::Cancelled, MIDDLE, 1);
  Rig.Frame();
}

TEST_F(Touching, LongPressesAndFlicks) {
  int held = 0;
  Vector2 flicked(0);
  auto& flick = Box->Add<FlickGesture>();
  const auto tokens = std::vector{Box->Add<LongPressGesture>().LongPressed.Subscribe([&](const PointerEvent&) { ++held; }),
                                  flick.Flicked.Subscribe([&](const Vector2& way, double) { flicked = way; })};
  Rig.Press(MIDDLE);
  Rig.RunFrames(20);
  EXPECT_EQ(held, 0);
  Rig.RunFrames(12);
  EXPECT_EQ(held, 1);
  Rig.Lift(MIDDLE);
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(0, 50));
  Rig.Lift(MIDDLE + Vector2(0, 120));
  EXPECT_EQ(flicked, Vector2(0, 120));
  flicked = Vector2(0);
  flick.Allowed = FlickGesture::Direction::Horizontal;
  Rig.Press(MIDDLE);
  Rig.Lift(MIDDLE + Vector2(0, 120));
  EXPECT_EQ(flicked, Vector2(0));
}

TEST_F(Touching, TheCentrePointerComesAndGoesInPairs) {
  auto& tracker = Parent->Add<PointerTracker>();
  std::string story;
  const auto tokens = std::vector{tracker.Over.Subscribe([&](const PointerEvent&) { story += "in "; }),
                                  tracker.Out.Subscribe([&](const PointerEvent&) { story += "out "; })};
  Rig.RunFrames(2);
  Eye->SetEuler({0, 90, 0});
  Rig.RunFrames(2);
  Eye->SetEuler({0, 0, 0});
  Rig.RunFrames(2);
  Parent->SetActive(false);
  EXPECT_EQ(story, "in out in out ");
  EXPECT_EQ(PressedFingerCount(), 0);
}

}  // namespace
}  // namespace plom
