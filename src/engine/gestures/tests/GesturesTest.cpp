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
  Rig.Wait(1);
  Rig.Tap(MIDDLE);
  Rig.Wait(1);
  Rig.Press(MIDDLE);
  Rig.Wait(3);  // he takes his time
  Rig.Lift(MIDDLE);
  Rig.Tap({10, 10});  // beside it
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(50, 0));
  Rig.Lift(MIDDLE);  // moved too far
  EXPECT_EQ(counts, (std::vector{1, 2, 1, 1}));
}

TEST_F(Touching, AFingerStraysAsFarOnEachPhone) {
  int count = 0, drags = 0;
  const auto tokens =
      std::vector{Box->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int taps) { count = taps; }),
                  Parent->Add<TransformGesture>().TransformStarted.Subscribe([&] { ++drags; })};
  for (const float pixels : {10.0f, 20.0f}) {  // a millimetre
    Rig.Screen->Dots = pixels * 25.4f;
    const auto slip = [&](float millimetres) {
      Rig.Wait(1);
      Rig.Press(MIDDLE);
      Rig.MoveTo(MIDDLE + Vector2(0, pixels * millimetres));
      Rig.Lift(MIDDLE + Vector2(0, pixels * millimetres));
      return std::pair(std::exchange(count, 0), std::exchange(drags, 0));
    };
    EXPECT_EQ(slip(1.5f), std::pair(1, 0)) << pixels;
    EXPECT_EQ(slip(1.7f), std::pair(0, 1)) << pixels;
    const auto tapTwice = [&](float millimetres) {
      Rig.Wait(1);
      Rig.Tap(MIDDLE);
      Rig.Tap(MIDDLE + Vector2(0, pixels * millimetres));
      return std::exchange(count, 0);
    };
    EXPECT_EQ(tapTwice(3), 2) << pixels;
    EXPECT_EQ(tapTwice(3.4f), 1) << pixels;
  }
}

TEST_F(Touching, ADragCancelsTheTapBeneathUnlessTheyAreFriends) {
  auto& tap = Box->Add<TapGesture>();
  tap.MaximumMillimetres = 100;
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
  EXPECT_EQ(states, (std::vector{GestureState::Possible, GestureState::Began, GestureState::Changed,
                                 GestureState::Changed, GestureState::Ended, GestureState::Idle}));
  tap.AllowSimultaneous(drag);
  dragOnce();
  EXPECT_EQ(taps, 1);
}

// Whoever hears of a drag's start hears of its end, wherever in between a listener stops it.
TEST_F(Touching, ADragThatAListenerStopsHasAsManyEndsAsStarts) {
  for (const int stop : {0, 1, 2, 3}) {
    auto& tap = Box->Add<TapGesture>();
    auto& drag = Box->Add<TransformGesture>();
    tap.MaximumMillimetres = 100;
    int starts = 0, ends = 0;
    GestureState last = GestureState::Idle;
    const auto tokens = std::vector{
        tap.StateChanged.Subscribe([&](GestureState now, GestureState) {
          if (stop == 0 && now == GestureState::Cancelled) drag.Cancel();
        }),
        drag.StateChanged.Subscribe([&](GestureState now, GestureState) {
          last = now;
          if ((stop == 1 && now == GestureState::Began) || (stop == 2 && now == GestureState::Changed)) drag.Cancel();
        }),
        drag.TransformStarted.Subscribe([&] {
          ++starts;
          if (stop == 3) drag.Cancel();
        }),
        drag.TransformCompleted.Subscribe([&] { ++ends; }),
    };
    Rig.Press(MIDDLE);
    Rig.MoveTo(MIDDLE + Vector2(0, 20));
    Rig.Lift(MIDDLE + Vector2(0, 20));
    EXPECT_EQ(starts, stop < 2 ? 0 : 1) << stop;
    EXPECT_EQ(ends, starts) << stop;
    EXPECT_EQ(last, GestureState::Idle) << stop;
    DestroyNow(Ref<Component>(&tap));
    DestroyNow(Ref<Component>(&drag));
  }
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
  const auto tokens =
      std::vector{Box->Add<LongPressGesture>().LongPressed.Subscribe([&](const PointerEvent&) { ++held; }),
                  flick.Flicked.Subscribe([&](const Vector2& way, double) { flicked = way; })};
  Rig.Press(MIDDLE);
  Rig.Wait(0.7);
  EXPECT_EQ(held, 0);
  Rig.Wait(0.4);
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

TEST_F(Touching, AFlicksLengthDoesNotDependOnTheFrameRate) {
  constexpr double PIXELS_A_SECOND = 800, SECONDS = 0.4;
  Vector2 flicked(0);
  const auto token = Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2& way, double) { flicked = way; });
  for (const double frame : {1.0 / 30, 0.045, 0.07, 0.1}) {
    const auto next = [&] {
      Rig.AdvanceWithoutFrames(frame - TestRig::FRAME_SECONDS);
      Rig.Frame();
    };
    flicked = Vector2(0);
    Rig.Put(TouchPhase::Began, MIDDLE);
    next();
    for (double passed = frame; passed < SECONDS; passed += frame) {
      Rig.Put(TouchPhase::Moved, MIDDLE + Vector2(0, PIXELS_A_SECOND * passed));
      next();
    }
    Rig.Put(TouchPhase::Ended, MIDDLE + Vector2(0, PIXELS_A_SECOND * SECONDS));
    next();
    EXPECT_NEAR(flicked.y, 80, 1) << frame;
  }
}

TEST_F(Touching, AFlickIsAsLongOnEachPhone) {
  int flicks = 0;
  const auto token = Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flicks; });
  for (const float pixels : {10.0f, 20.0f}) {  // a millimetre
    Rig.Screen->Dots = pixels * 25.4f;
    for (const auto& [millimetres, isFlick] : {std::pair(5.5f, 0), std::pair(6.5f, 1)}) {
      Rig.Press(MIDDLE);
      Rig.Lift(MIDDLE + Vector2(0, pixels * millimetres));
      EXPECT_EQ(std::exchange(flicks, 0), isFlick) << pixels << " " << millimetres;
    }
  }
}

TEST_F(Touching, AFlickIsNoTap) {
  int taps = 0, flicks = 0;
  auto& tap = Box->Add<TapGesture>();
  tap.MaximumMillimetres = 100;
  const auto tokens =
      std::vector{tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++taps; }),
                  Parent->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flicks; })};
  Rig.Press(MIDDLE);
  Rig.Lift(MIDDLE + Vector2(0, 70));
  EXPECT_EQ(flicks, 1);
  EXPECT_EQ(taps, 0);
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

TEST_F(Touching, ATapFollowsAFastDrag) {
  int taps = 0;
  const auto token = Box->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int) { ++taps; });
  Parent->Add<TransformGesture>();
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(0, 60));
  Rig.Lift(MIDDLE + Vector2(0, 60));
  Rig.Tap(MIDDLE);
  EXPECT_EQ(taps, 1);
}

TEST_F(Touching, AGestureMayBeSwitchedOffByItsOwnEvents) {
  auto& drag = Box->Add<TransformGesture>();
  auto& hold = Parent->Add<LongPressGesture>();
  int completed = 0;
  const auto tokens = std::vector{drag.TransformCompleted.Subscribe([&] {
                                    ++completed;
                                    drag.SetEnabled(false);
                                  }),
                                  hold.StateChanged.Subscribe([&](GestureState now, GestureState) {
                                    if (now == GestureState::Began) hold.SetEnabled(false);
                                  })};
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(0, 60));
  Rig.Lift(MIDDLE + Vector2(0, 60));
  EXPECT_EQ(completed, 1);
  Rig.Press(MIDDLE);
  Rig.Wait(1.4);
  EXPECT_FALSE(hold.IsEnabled());
  Rig.Lift(MIDDLE);
}

TEST_F(Touching, AFailingListenerHoldsNoFinger) {
  int taps = 0;
  const auto tokens =
      std::vector{Box->Add<PointerGesture>().Released.Subscribe(
                      [](const PointerEvent&) { throw std::runtime_error("A listener failed."); }),
                  Parent->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int) { ++taps; })};
  Rig.Tap(MIDDLE);
  EXPECT_EQ(PressedFingerCount(), 0);
  EXPECT_EQ(taps, 1);
  EXPECT_EQ(Rig.Logged("A listener failed."), 1);
}

TEST_F(Touching, FingersOnOtherThingsAreLeftAlone) {
  const auto other = SceneObject::Create("other");
  other->SetPosition({0, 1.2f, 3});
  other->Add<BoxCollider>();
  const Vector2 place = Vector2(Camera::Main()->WorldToScreen(other->Position()));
  auto& held = other->Add<TransformGesture>();
  auto& second = Box->Add<TransformGesture>();
  int moves = 0;
  const auto tokens =
      std::vector{held.Transformed.Subscribe([&] { moves += 1; }), second.Transformed.Subscribe([&] { moves += 10; })};
  Rig.Put(TouchPhase::Began, place, 0);
  Rig.Put(TouchPhase::Began, MIDDLE, 1);
  Rig.Frame();
  Rig.Put(TouchPhase::Moved, place + Vector2(20, 0), 0);
  Rig.Frame();
  Rig.Put(TouchPhase::Moved, MIDDLE + Vector2(20, 0), 1);
  Rig.Frame();
  EXPECT_EQ(moves, 11);
  Rig.Put(TouchPhase::Ended, place, 0);
  Rig.Put(TouchPhase::Ended, MIDDLE, 1);
  Rig.Frame();
}

TEST_F(Touching, APinchIsNoFlick) {
  int flicks = 0;
  const auto token = Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flicks; });
  Rig.Put(TouchPhase::Began, MIDDLE - Vector2(50, 0), 0);
  Rig.Put(TouchPhase::Began, MIDDLE + Vector2(50, 0), 1);
  Rig.Frame();
  Rig.RunFrames(5);
  Rig.Put(TouchPhase::Ended, MIDDLE - Vector2(50, 0), 0);
  Rig.Frame();
  Rig.Put(TouchPhase::Ended, MIDDLE + Vector2(50, 0), 1);
  Rig.Frame();
  EXPECT_EQ(flicks, 0);
}

// A thumb rests on the map while another finger zooms it, whichever of the two is lifted first.
TEST_F(Touching, AFingerThatMovesSomethingTogetherWithOthersTapsNothing) {
  const auto thing = SceneObject::Create("thing", Box.Get());
  thing->SetPosition({0, 0, 2});
  thing->SetLocalScale(Vector3(0.2f));
  thing->Add<BoxCollider>();
  auto& tap = thing->Add<TapGesture>();
  tap.AllowSimultaneous(Box->Add<TransformGesture>());
  int taps = 0;
  const auto token = tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++taps; });
  const Vector2 edge = Vector2(Camera::Main()->WorldToScreen({0.49f, 0, 2.5f}));
  ASSERT_EQ(HitsAt(MIDDLE).front().Target, thing);
  ASSERT_EQ(HitsAt(edge).front().Target, Box);
  for (const int first : {0, 1}) {
    Rig.Put(TouchPhase::Began, MIDDLE, 0);
    Rig.Put(TouchPhase::Began, edge, 1);
    Rig.Frame();
    Rig.Put(TouchPhase::Moved, edge + Vector2(40, 0), 1);
    Rig.Frame();
    for (const int finger : {first, 1 - first}) {
      Rig.Put(TouchPhase::Ended, finger == 0 ? MIDDLE : edge + Vector2(40, 0), finger);
      Rig.Frame();
    }
    EXPECT_EQ(taps, 0) << first;
  }
  Rig.Tap(MIDDLE);
  EXPECT_EQ(taps, 1);

  // It goes on resting, and trembles as hands do, while the other one moves the map, leaves it, and taps.
  Rig.Wait(1);
  Rig.Put(TouchPhase::Began, edge, 1);
  Rig.Frame();
  Rig.Press(MIDDLE - Vector2(0, 20));
  Rig.MoveTo(MIDDLE + Vector2(0, 40));
  Rig.Lift(MIDDLE + Vector2(0, 40));
  for (const int millimetres : {1, 5}) {
    Rig.Wait(1);
    Rig.Press(MIDDLE);
    Rig.Put(TouchPhase::Moved, edge + Vector2(0, millimetres * 10), 1);
    Rig.Frame();
    Rig.Lift(MIDDLE);
    EXPECT_EQ(taps, 2) << millimetres;
  }
}

// Every pixel counts: the slow start, the stretch of the last frame, and what one finger does while another comes.
TEST_F(Touching, ADragTellsTheWholeWay) {
  auto& drag = Box->Add<TransformGesture>();
  auto& pointer = Box->Add<PointerGesture>();
  Vector2 dragged(0), changed(0), pointed(0);
  const auto tokens = std::vector{
      drag.Transformed.Subscribe([&] { dragged += drag.DeltaPixels; }),
      drag.StateChanged.Subscribe([&](GestureState now, GestureState) {
        if (now == GestureState::Changed) changed += drag.DeltaPixels;
      }),
      pointer.Moved.Subscribe([&](const PointerEvent& finger) { pointed += finger.Position - finger.Previous; })};
  Rig.Press(MIDDLE);
  for (const float way : {4, 8, 12, 16}) Rig.MoveTo(MIDDLE + Vector2(way, 0));
  Rig.RunFrames(3);  // at rest
  Rig.Lift(MIDDLE + Vector2(30, 0));
  EXPECT_EQ(dragged, Vector2(30, 0));
  EXPECT_EQ(changed, Vector2(30, 0));
  EXPECT_EQ(pointed, Vector2(30, 0));
}

TEST_F(Touching, FocusStaysWhileAnyPointerIsOver) {
  auto& tracker = Parent->Add<PointerTracker>();
  std::string story;
  bool hides = false;
  const auto tokens = std::vector{tracker.Over.Subscribe([&](const PointerEvent&) {
                                    story += "in ";
                                    if (hides) Parent->SetActive(false);
                                  }),
                                  tracker.Out.Subscribe([&](const PointerEvent&) { story += "out "; })};
  Rig.RunFrames();
  Rig.Tap(MIDDLE);
  Rig.RunFrames();
  EXPECT_EQ(story, "in ");
  Parent->SetActive(false);
  hides = true;
  Parent->SetActive(true);
  Rig.Press(MIDDLE);
  Rig.Lift(MIDDLE);
  EXPECT_EQ(story, "in out in out ");
}

// A slider in a list, say.
class Grip : public Gesture {
 protected:
  void OnPressed(const PointerEvent&) override { SetState(GestureState::Began); }
};

TEST_F(Touching, WhoeverIsRecognisedAtThePressKeepsTheFinger) {
  auto& grip = Box->Add<Grip>();
  auto& list = Parent->Add<TransformGesture>();
  int moves = 0;
  const auto token = list.Transformed.Subscribe([&] { ++moves; });
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(0, 60));
  EXPECT_EQ(grip.State(), GestureState::Began);
  EXPECT_EQ(moves, 0);
  Rig.Lift(MIDDLE + Vector2(0, 60));
}

TEST_F(Touching, ASecondFingerBringsNoJump) {
  auto& transform = Box->Add<TransformGesture>();
  float scaled = 1;
  Vector2 moved(0);
  const auto token = transform.Transformed.Subscribe([&] {
    scaled *= transform.DeltaScale;
    moved += transform.DeltaPixels;
  });
  Rig.Press(MIDDLE);
  Rig.MoveTo(MIDDLE + Vector2(30, 0));
  Rig.Put(TouchPhase::Moved, MIDDLE + Vector2(50, 0), 0);
  Rig.Put(TouchPhase::Began, MIDDLE - Vector2(50, 0), 1);
  Rig.Frame();
  EXPECT_EQ(moved, Vector2(50, 0));
  EXPECT_EQ(scaled, 1);
  Rig.Put(TouchPhase::Ended, MIDDLE, 1);
  Rig.Lift(MIDDLE + Vector2(50, 0));
}

TEST_F(Touching, CopiesKeepSettingsAndFriends) {
  auto& tap = Box->Add<TapGesture>();
  tap.RequiredTaps = 2;
  tap.AllowSimultaneous(Parent->Add<TransformGesture>());
  const auto copy = Copy(*Parent);
  const auto* copied = copy->GetInChildren<TapGesture>();
  EXPECT_EQ(copied->RequiredTaps, 2);
  EXPECT_TRUE(copied->IsSimultaneousAllowed(*copy->Get<TransformGesture>()));
  EXPECT_FALSE(copied->IsSimultaneousAllowed(*Parent->Get<TransformGesture>()));
}

}  // namespace
}  // namespace plom
