/*
 * Runs simulated touches through the engine's frames and checks what the gestures report. A
 * typical test adds gestures to a box or its parent, queues touches through TouchRig and lets
 * listeners record the results in local variables, which it then compares with the expected
 * values. The pauses matter as much as the touches: quick taps at one place form a series, and a
 * tap soon after another can be ignored, so repeated rounds often start with a wait. Pointers stay
 * pressed until a touch with the phase Ended or Cancelled arrives, even in frames without touches.
 */
#include "Gestures.h"

#include <gtest/gtest.h>

#include "Rays.h"
#include "TouchRig.h"

namespace plom {
namespace {

// The middle of the 400 x 800 screen that TouchRig sets. The box lies straight ahead of the
// camera, so a touch here hits it.
const Vector2 SCREEN_CENTRE(200, 400);

// Provides a camera, a box with a collider and a parent without one. Gestures on the parent
// therefore get their touches through the box. Rig is declared first, so it is constructed before
// the scene objects and destroyed after them.
class TouchGestures : public ::testing::Test {
 protected:
  TouchRig Rig;
  Ref<SceneObject> CameraObject = SceneObject::Create("eye");
  Ref<SceneObject> Parent = SceneObject::Create("parent");
  Ref<SceneObject> Box = SceneObject::Create("box", Parent.Get());

  void SetUp() override {
    CameraObject->SetTag("MainCamera");
    CameraObject->Add<Camera>();
    Box->SetPosition({0, 0, 3});
    Box->Add<BoxCollider>();
  }
};

TEST_F(TouchGestures, CountsTapsOnChildObjects) {
  std::vector<int> tapCounts;
  const auto subscription = Parent->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent& event, int count) {
    // The gesture belongs to Parent, but the hit names the object whose collider was touched.
    EXPECT_EQ(event.Hit.HitObject, Box);
    tapCounts.push_back(count);
  });
  Rig.Tap(SCREEN_CENTRE);
  Rig.Tap(SCREEN_CENTRE);
  Rig.Wait(1);
  Rig.Tap(SCREEN_CENTRE);
  Rig.Wait(1);
  Rig.Press(SCREEN_CENTRE);
  Rig.Wait(3);  // a press of any length counts as a tap
  Rig.Release(SCREEN_CENTRE);
  Rig.Tap({10, 10});  // beside the box, so not counted
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(50, 0));
  Rig.Release(SCREEN_CENTRE);  // no tap, as the pointer had moved too far away
  // The first two taps form a series and give 1 and 2. After a second of waiting the count starts
  // again at 1, and the long press after another pause gives 1 as well. The tap beside the box and
  // the moved pointer add nothing.
  EXPECT_EQ(tapCounts, (std::vector{1, 2, 1, 1}));
}

TEST_F(TouchGestures, TapToleranceIsInMillimetres) {
  int lastTapCount = 0, startedDragCount = 0;
  const auto subscriptions = std::vector{
      Box->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int tapCount) { lastTapCount = tapCount; }),
      Parent->Add<TransformGesture>().TransformStarted.Subscribe([&] { ++startedDragCount; })};
  for (const float pixelsPerMillimetre : {10.0f, 20.0f}) {
    // An inch has 25.4 mm, so 10 pixels per millimetre are 254 pixels per inch.
    Rig.Screen->PixelsPerInch = pixelsPerMillimetre * 25.4f;
    const auto dragBy = [&](float millimetres) {
      // Without this pause, the tap could continue the series of the previous round and give a
      // count above 1.
      Rig.Wait(1);
      Rig.Press(SCREEN_CENTRE);
      Rig.MoveTo(SCREEN_CENTRE + Vector2(0, pixelsPerMillimetre * millimetres));
      Rig.Release(SCREEN_CENTRE + Vector2(0, pixelsPerMillimetre * millimetres));
      // Returns both counts and sets them back to 0 for the next call.
      return std::pair(std::exchange(lastTapCount, 0), std::exchange(startedDragCount, 0));
    };
    // The limit of 1.6 mm lies between the two distances. 1.5 mm are 15 or 30 pixels and still a
    // tap, while 1.7 mm are 17 or 34 pixels and start a drag, which prevents the tap. The 30
    // pixels that are a tap on the dense screen would be a drag on the other one.
    EXPECT_EQ(dragBy(1.5f), std::pair(1, 0)) << pixelsPerMillimetre;
    EXPECT_EQ(dragBy(1.7f), std::pair(0, 1)) << pixelsPerMillimetre;
    const auto tapTwice = [&](float millimetres) {
      Rig.Wait(1);
      Rig.Tap(SCREEN_CENTRE);
      Rig.Tap(SCREEN_CENTRE + Vector2(0, pixelsPerMillimetre * millimetres));
      return std::exchange(lastTapCount, 0);
    };
    // Two taps 3 mm apart form a series, so the last count is 2. At 3.4 mm the second tap starts a
    // new series with the count 1.
    EXPECT_EQ(tapTwice(3), 2) << pixelsPerMillimetre;
    EXPECT_EQ(tapTwice(3.4f), 1) << pixelsPerMillimetre;
  }
}

// The first of two quick taps closes a widget that covers the screen. The second one must not reach the box behind it.
TEST_F(TouchGestures, SecondTapDoesNotReachUncoveredObject) {
  struct Cover : Component, IPointerSurface {
    int PointerOrder() const override { return 0; }
    // Ignores the position, so the cover is hit wherever the screen is touched.
    std::vector<PointerHit> FindHits(const Vector2&) const override { return {{.HitObject = &Object()}}; }
  };
  int tapCount = 0;
  const auto subscription = Box->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; });
  // Covers both ways in which a widget can vanish: it is deactivated in the first round and
  // destroyed in the second.
  for (const bool isCoverDestroyed : {false, true}) {
    const Ref<SceneObject> cover = SceneObject::Create("cover");
    RegisterPointerSurface(cover->Add<Cover>());
    const auto coverSubscription = cover->Add<TapGesture>().Tapped.Subscribe(
        [&](const PointerEvent&, int) { isCoverDestroyed ? Destroy(cover) : cover->SetActive(false); });
    Rig.Wait(0.5);
    // The first tap removes the cover. The second one lands on the box without a pause, and must
    // not be counted.
    for (int i = 0; i < 2; ++i) Rig.Tap(SCREEN_CENTRE);
    EXPECT_EQ(tapCount, 0) << isCoverDestroyed;
    // After half a second the box must react again, which shows that the tap is ignored for a
    // short time and not for good.
    Rig.Wait(0.5);
    Rig.Tap(SCREEN_CENTRE);
    EXPECT_EQ(std::exchange(tapCount, 0), 1) << isCoverDestroyed;
  }
}

TEST_F(TouchGestures, DragCancelsTapUnlessBothAreAllowed) {
  auto& tap = Box->Add<TapGesture>();
  // So large that the tap does not fail because of its own movement. What stops it in the first
  // round is the drag.
  tap.MoveToleranceMillimetres = 100;
  auto& drag = Parent->Add<TransformGesture>();
  int tapCount = 0, completedDragCount = 0;
  Vector2 movedPixels(0);
  std::vector<GestureState> dragStates;
  const auto subscriptions = std::vector{
      tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; }),
      drag.Transformed.Subscribe([&] { movedPixels += drag.DeltaPixels; }),
      drag.TransformCompleted.Subscribe([&] { ++completedDragCount; }),
      drag.StateChanged.Subscribe([&](GestureState now, GestureState) { dragStates.push_back(now); }),
  };
  const auto dragOnce = [&] {
    Rig.Press(SCREEN_CENTRE);
    Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 20));
    Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 50));
    Rig.Release(SCREEN_CENTRE + Vector2(0, 50));
  };
  dragOnce();
  EXPECT_EQ(tapCount, 0);
  // The first Transformed event reports 20 pixels and the second one 30. The release is at the
  // same place and adds nothing.
  EXPECT_EQ(movedPixels, Vector2(0, 50));
  EXPECT_EQ(completedDragCount, 1);
  // The press leads to Possible. The first move raises both Began and Changed, the second move
  // Changed again, and the release Ended and then Idle.
  EXPECT_EQ(dragStates, (std::vector{GestureState::Possible, GestureState::Began, GestureState::Changed,
                                     GestureState::Changed, GestureState::Ended, GestureState::Idle}));
  // The same touches now give a tap as well, because the drag no longer cancels it.
  tap.AllowSimultaneous(drag);
  dragOnce();
  EXPECT_EQ(tapCount, 1);
}

// If the start of a drag is reported, its end must be reported, too, no matter when a listener cancels the gesture.
TEST_F(TouchGestures, CancelledDragReportsEndAfterStart) {
  // The moments are: 0 when the tap is cancelled, 1 when the drag enters Began, 2 when it enters
  // Changed, and 3 during TransformStarted.
  for (const int cancelMoment : {0, 1, 2, 3}) {
    auto& tap = Box->Add<TapGesture>();
    auto& drag = Box->Add<TransformGesture>();
    tap.MoveToleranceMillimetres = 100;
    int startedDragCount = 0, completedDragCount = 0;
    GestureState lastDragState = GestureState::Idle;
    const auto subscriptions = std::vector{
        tap.StateChanged.Subscribe([&](GestureState now, GestureState) {
          if (cancelMoment == 0 && now == GestureState::Cancelled) drag.Cancel();
        }),
        drag.StateChanged.Subscribe([&](GestureState now, GestureState) {
          lastDragState = now;
          if ((cancelMoment == 1 && now == GestureState::Began) || (cancelMoment == 2 && now == GestureState::Changed))
            drag.Cancel();
        }),
        drag.TransformStarted.Subscribe([&] {
          ++startedDragCount;
          if (cancelMoment == 3) drag.Cancel();
        }),
        drag.TransformCompleted.Subscribe([&] { ++completedDragCount; }),
    };
    Rig.Press(SCREEN_CENTRE);
    Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 20));
    Rig.Release(SCREEN_CENTRE + Vector2(0, 20));
    // Moments 0 and 1 come before OnMoved raises TransformStarted, so no start is reported.
    // Moments 2 and 3 come after or during that event.
    EXPECT_EQ(startedDragCount, cancelMoment < 2 ? 0 : 1) << cancelMoment;
    // The end is raised in two places: by OnCancelled for moment 2, as the previous state is
    // Changed, and by OnMoved for moment 3, as the previous state is still Began.
    EXPECT_EQ(completedDragCount, startedDragCount) << cancelMoment;
    EXPECT_EQ(lastDragState, GestureState::Idle) << cancelMoment;
    // The next round adds a new pair of gestures to the same box. If the old pair stayed, it would
    // compete for the same pointer.
    DestroyNow(Ref<Component>(&tap));
    DestroyNow(Ref<Component>(&drag));
  }
}

TEST_F(TouchGestures, TwoPointersRotateAndScale) {
  auto& transformGesture = Box->Add<TransformGesture>();
  float rotationDegrees = 0, totalScale = 1;
  const auto subscription = transformGesture.Transformed.Subscribe([&] {
    rotationDegrees += transformGesture.DeltaRotationDegrees;
    totalScale *= transformGesture.DeltaScale;
  });
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE + Vector2(-20, 0), 0);
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE + Vector2(20, 0), 1);
  Rig.RunInputFrame();
  // Both moves belong to one frame. In separate frames, the gesture would report two partial
  // changes around different centres.
  Rig.AddTouch(TouchPhase::Moved, SCREEN_CENTRE + Vector2(0, -40), 0);
  Rig.AddTouch(TouchPhase::Moved, SCREEN_CENTRE + Vector2(0, 40), 1);
  Rig.RunInputFrame();
  // Both pointers make a quarter turn around the centre, so the average is 90°. Their distances
  // from it grow from 20 to 40 pixels, so the spread grows from 40 to 80 and the scale is 2.
  EXPECT_NEAR(rotationDegrees, 90, 0.1);
  EXPECT_NEAR(totalScale, 2, 0.01);
  EXPECT_EQ(PressedPointerCount(), 2);
  // One touch ends and the other one is cancelled. Both phases release their pointer.
  Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE, 0);
  Rig.AddTouch(TouchPhase::Cancelled, SCREEN_CENTRE, 1);
  Rig.RunInputFrame();
}

TEST_F(TouchGestures, RecognisesLongPressesAndFlicks) {
  int longPressCount = 0;
  Vector2 flickPixels(0);
  auto& flick = Box->Add<FlickGesture>();
  const auto subscriptions =
      std::vector{Box->Add<LongPressGesture>().LongPressed.Subscribe([&](const PointerEvent&) { ++longPressCount; }),
                  flick.Flicked.Subscribe([&](const Vector2& movement, double) { flickPixels = movement; })};
  Rig.Press(SCREEN_CENTRE);
  Rig.Wait(0.7);
  EXPECT_EQ(longPressCount, 0);
  // The pointer has now been pressed for about 1.1 seconds. The long press must come between 0.7
  // and 1.1 seconds, while the pointer is still down.
  Rig.Wait(0.4);
  EXPECT_EQ(longPressCount, 1);
  Rig.Release(SCREEN_CENTRE);
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 50));
  Rig.Release(SCREEN_CENTRE + Vector2(0, 120));
  // The flick covers the complete way from the press to the release, including the last 70 pixels,
  // which arrive together with the release.
  EXPECT_EQ(flickPixels, Vector2(0, 120));
  flickPixels = Vector2(0);
  // The next movement is vertical, so it must not count. The reset to zero before makes a wrong
  // flick visible.
  flick.AllowedDirection = FlickGesture::Direction::Horizontal;
  Rig.Press(SCREEN_CENTRE);
  Rig.Release(SCREEN_CENTRE + Vector2(0, 120));
  EXPECT_EQ(flickPixels, Vector2(0));
}

TEST_F(TouchGestures, FrameRateDoesNotChangeFlickLength) {
  constexpr double PIXELS_PER_SECOND = 800, DURATION_SECONDS = 0.4;
  Vector2 flickPixels(0);
  const auto subscription =
      Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2& movement, double) { flickPixels = movement; });
  for (const double frameSeconds : {1.0 / 30, 0.045, 0.07, 0.1}) {
    const auto runFrame = [&] {
      // RunInputFrame itself advances the clock by FRAME_SECONDS, so just the rest is added here.
      // Together they make a frame of frameSeconds.
      Rig.AdvanceWithoutFrames(frameSeconds - TestRig::FRAME_SECONDS);
      Rig.RunInputFrame();
    };
    flickPixels = Vector2(0);
    Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE);
    runFrame();
    for (double elapsedSeconds = frameSeconds; elapsedSeconds < DURATION_SECONDS; elapsedSeconds += frameSeconds) {
      // The position follows from the elapsed time and not from the number of frames, so the speed
      // is the same at all tested frame rates.
      Rig.AddTouch(TouchPhase::Moved, SCREEN_CENTRE + Vector2(0, PIXELS_PER_SECOND * elapsedSeconds));
      runFrame();
    }
    Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE + Vector2(0, PIXELS_PER_SECOND * DURATION_SECONDS));
    runFrame();
    // The pointer travels 800 * 0.4 = 320 pixels in total, but the expected flick is 80 pixels
    // long, which is the movement of 0.1 seconds at this speed.
    EXPECT_NEAR(flickPixels.y, 80, 1) << frameSeconds;
  }
}

TEST_F(TouchGestures, IgnoresFlicksShorterThanSixMillimetres) {
  int flickCount = 0;
  const auto subscription = Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flickCount; });
  for (const float pixelsPerMillimetre : {10.0f, 20.0f}) {
    Rig.Screen->PixelsPerInch = pixelsPerMillimetre * 25.4f;
    // At 10 pixels per millimetre the distances are 55 and 65 pixels, at 20 they are 110 and 130.
    // A limit in pixels could not pass in both rounds.
    for (const auto& [millimetres, expectedFlickCount] : {std::pair(5.5f, 0), std::pair(6.5f, 1)}) {
      Rig.Press(SCREEN_CENTRE);
      Rig.Release(SCREEN_CENTRE + Vector2(0, pixelsPerMillimetre * millimetres));
      EXPECT_EQ(std::exchange(flickCount, 0), expectedFlickCount) << pixelsPerMillimetre << " " << millimetres;
    }
  }
}

TEST_F(TouchGestures, FlickCancelsTap) {
  int tapCount = 0, flickCount = 0;
  auto& tap = Box->Add<TapGesture>();
  // Keeps the tap from failing because of the 70 pixels of movement, so that the flick has to
  // cancel it.
  tap.MoveToleranceMillimetres = 100;
  const auto subscriptions =
      std::vector{tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; }),
                  Parent->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flickCount; })};
  Rig.Press(SCREEN_CENTRE);
  // No move comes before the release, so the flick is recognised in the very frame in which the
  // tap would succeed.
  Rig.Release(SCREEN_CENTRE + Vector2(0, 70));
  EXPECT_EQ(flickCount, 1);
  EXPECT_EQ(tapCount, 0);
}

TEST_F(TouchGestures, ScreenCentrePointerEntersAndLeavesObjects) {
  auto& tracker = Parent->Add<PointerTracker>();
  std::string trackerEvents;
  const auto subscriptions =
      std::vector{tracker.PointerEntered.Subscribe([&](const PointerEvent&) { trackerEvents += "in "; }),
                  tracker.PointerLeft.Subscribe([&](const PointerEvent&) { trackerEvents += "out "; })};
  // No touch is added in this test. The pointer in the centre of the screen enters the box as soon
  // as frames run.
  Rig.RunFrames(2);
  // Turns the camera away, so that the box is no longer in the centre of the screen.
  CameraObject->SetEuler({0, 90, 0});
  Rig.RunFrames(2);
  CameraObject->SetEuler({0, 0, 0});
  Rig.RunFrames(2);
  Parent->SetActive(false);
  // The pointer enters at the start, leaves when the camera turns away, enters when it turns back
  // and leaves when Parent is deactivated. No frame follows the deactivation, so the last event
  // must be raised at once.
  EXPECT_EQ(trackerEvents, "in out in out ");
  EXPECT_EQ(PressedPointerCount(), 0);
}

TEST_F(TouchGestures, RecognisesTapImmediatelyAfterDrag) {
  int tapCount = 0;
  const auto subscription = Box->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; });
  // Needs no listener. It is here to recognise the drag, which cancels the first tap.
  Parent->Add<TransformGesture>();
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 60));
  Rig.Release(SCREEN_CENTRE + Vector2(0, 60));
  // There is no pause before this tap. The release of the drag must not be treated as an earlier
  // tap, or this one could be ignored.
  Rig.Tap(SCREEN_CENTRE);
  EXPECT_EQ(tapCount, 1);
}

TEST_F(TouchGestures, ListenerCanSafelyDisableItsGesture) {
  auto& drag = Box->Add<TransformGesture>();
  auto& longPress = Parent->Add<LongPressGesture>();
  int completedDragCount = 0;
  const auto subscriptions = std::vector{drag.TransformCompleted.Subscribe([&] {
                                           ++completedDragCount;
                                           // Disables the gesture while its own OnReleased is
                                           // still running.
                                           drag.SetEnabled(false);
                                         }),
                                         longPress.StateChanged.Subscribe([&](GestureState now, GestureState) {
                                           // Disables the gesture in the middle of its change to
                                           // Began, before the long press is complete.
                                           if (now == GestureState::Began) longPress.SetEnabled(false);
                                         })};
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 60));
  Rig.Release(SCREEN_CENTRE + Vector2(0, 60));
  EXPECT_EQ(completedDragCount, 1);
  Rig.Press(SCREEN_CENTRE);
  // Longer than a long press needs, so the listener has been called when the next line checks the
  // gesture.
  Rig.Wait(1.4);
  EXPECT_FALSE(longPress.IsEnabled());
  Rig.Release(SCREEN_CENTRE);
}

TEST_F(TouchGestures, ReleasesPointerAfterListenerThrows) {
  int tapCount = 0;
  const auto subscriptions =
      std::vector{Box->Add<PointerGesture>().Released.Subscribe(
                      [](const PointerEvent&) { throw std::runtime_error("A listener failed."); }),
                  Parent->Add<TapGesture>().Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; })};
  Rig.Tap(SCREEN_CENTRE);
  EXPECT_EQ(PressedPointerCount(), 0);
  EXPECT_EQ(tapCount, 1);
  // The exception does not leave the frame. It appears once in the log instead.
  EXPECT_EQ(Rig.LogCount("A listener failed."), 1);
}

TEST_F(TouchGestures, DragsOnTwoObjectsAreIndependent) {
  const auto otherBox = SceneObject::Create("other");
  otherBox->SetPosition({0, 1.2f, 3});
  otherBox->Add<BoxCollider>();
  // The place of the second box on the screen depends on the camera, so it is computed and not
  // written as a constant.
  const Vector2 otherBoxCentre = Vector2(Camera::Main()->WorldToScreen(otherBox->Position()));
  auto& otherBoxDrag = otherBox->Add<TransformGesture>();
  auto& boxDrag = Box->Add<TransformGesture>();
  int weightedMoveCount = 0;  // 1 for each move of otherBox, 10 for each move of Box
  const auto subscriptions = std::vector{otherBoxDrag.Transformed.Subscribe([&] { weightedMoveCount += 1; }),
                                         boxDrag.Transformed.Subscribe([&] { weightedMoveCount += 10; })};
  Rig.AddTouch(TouchPhase::Began, otherBoxCentre, 0);
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE, 1);
  Rig.RunInputFrame();
  Rig.AddTouch(TouchPhase::Moved, otherBoxCentre + Vector2(20, 0), 0);
  Rig.RunInputFrame();
  Rig.AddTouch(TouchPhase::Moved, SCREEN_CENTRE + Vector2(20, 0), 1);
  Rig.RunInputFrame();
  // One move of otherBox adds 1 and one move of Box adds 10. If a pointer also moved the other
  // object, the sum would be larger.
  EXPECT_EQ(weightedMoveCount, 11);
  // The touches end where they began, and movement at a release is reported, too. The sum is
  // therefore checked before.
  Rig.AddTouch(TouchPhase::Ended, otherBoxCentre, 0);
  Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE, 1);
  Rig.RunInputFrame();
}

TEST_F(TouchGestures, TwoPointersRaiseNoFlick) {
  int flickCount = 0;
  const auto subscription = Box->Add<FlickGesture>().Flicked.Subscribe([&](const Vector2&, double) { ++flickCount; });
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE - Vector2(50, 0), 0);
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE + Vector2(50, 0), 1);
  Rig.RunInputFrame();
  // Both pointers stay pressed and do not move.
  Rig.RunFrames(5);
  // The pointers are at x = 150 and x = 250, with their centre at 200. When the first one leaves,
  // the centre becomes 250. This jump of 50 pixels is not a movement and must not become a flick.
  Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE - Vector2(50, 0), 0);
  Rig.RunInputFrame();
  Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE + Vector2(50, 0), 1);
  Rig.RunInputFrame();
  EXPECT_EQ(flickCount, 0);
}

// One pointer rests on an object while another pointer scales the object's parent. The test releases the pointers in
// both orders.
TEST_F(TouchGestures, DragWithTwoPointersRaisesNoTap) {
  const auto innerBox = SceneObject::Create("thing", Box.Get());
  // Puts the small box between the camera and Box, so that it is hit first in the centre of the
  // screen.
  innerBox->SetPosition({0, 0, 2});
  innerBox->SetLocalScale(Vector3(0.2f));
  innerBox->Add<BoxCollider>();
  auto& tap = innerBox->Add<TapGesture>();
  // The drag may not cancel the tap. If the tap fails below, the reason is the second pointer.
  tap.AllowSimultaneous(Box->Add<TransformGesture>());
  int tapCount = 0;
  const auto subscription = tap.Tapped.Subscribe([&](const PointerEvent&, int) { ++tapCount; });
  // A point on the front of Box near its edge, where the small box does not cover it.
  const Vector2 besideInnerBox = Vector2(Camera::Main()->WorldToScreen({0.49f, 0, 2.5f}));
  // The rest of the test has no meaning unless the two pointers hit different objects, so a
  // failure here ends it.
  ASSERT_EQ(HitsAt(SCREEN_CENTRE).front().HitObject, innerBox);
  ASSERT_EQ(HitsAt(besideInnerBox).front().HitObject, Box);
  for (const int firstReleasedPointerId : {0, 1}) {
    Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE, 0);
    Rig.AddTouch(TouchPhase::Began, besideInnerBox, 1);
    Rig.RunInputFrame();
    // Pointer 1 moves alone. Pointer 0 rests on the small box and would count as a tap by itself.
    Rig.AddTouch(TouchPhase::Moved, besideInnerBox + Vector2(40, 0), 1);
    Rig.RunInputFrame();
    // The order is 0, 1 in the first round and 1, 0 in the second.
    for (const int pointerId : {firstReleasedPointerId, 1 - firstReleasedPointerId}) {
      Rig.AddTouch(TouchPhase::Ended, pointerId == 0 ? SCREEN_CENTRE : besideInnerBox + Vector2(40, 0), pointerId);
      Rig.RunInputFrame();
    }
    EXPECT_EQ(tapCount, 0) << firstReleasedPointerId;
  }
  // The drags must leave nothing behind that stops an ordinary tap.
  Rig.Tap(SCREEN_CENTRE);
  EXPECT_EQ(tapCount, 1);

  // After a drag by two pointers, one of them taps while the other one stays pressed. The tap counts only if the other
  // pointer moves less than the tap tolerance.
  Rig.Wait(1);
  Rig.AddTouch(TouchPhase::Began, besideInnerBox, 1);
  Rig.RunInputFrame();
  // Press uses pointer 0, while pointer 1 is still down. This pointer moves 60 pixels and adds no
  // tap, so the count is still 1.
  Rig.Press(SCREEN_CENTRE - Vector2(0, 20));
  Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 40));
  Rig.Release(SCREEN_CENTRE + Vector2(0, 40));
  for (const int millimetres : {1, 5}) {
    Rig.Wait(1);
    Rig.Press(SCREEN_CENTRE);
    Rig.AddTouch(TouchPhase::Moved, besideInnerBox + Vector2(0, millimetres * 10), 1);
    Rig.RunInputFrame();
    Rig.Release(SCREEN_CENTRE);
    // In the first round pointer 1 moves 10 pixels and the tap raises the count from 1 to 2. In
    // the second round it moves on from 10 to 50 pixels, the tap fails and the count stays 2.
    EXPECT_EQ(tapCount, 2) << millimetres;
  }
}

// The sum of all reported movements includes the slow start and the last frame.
TEST_F(TouchGestures, DragReportsCompleteMovement) {
  auto& drag = Box->Add<TransformGesture>();
  auto& pointerGesture = Box->Add<PointerGesture>();
  Vector2 transformedPixels(0), stateChangedPixels(0), movedPixels(0);
  const auto subscriptions = std::vector{drag.Transformed.Subscribe([&] { transformedPixels += drag.DeltaPixels; }),
                                         drag.StateChanged.Subscribe([&](GestureState now, GestureState) {
                                           if (now == GestureState::Changed) stateChangedPixels += drag.DeltaPixels;
                                         }),
                                         pointerGesture.Moved.Subscribe([&](const PointerEvent& event) {
                                           movedPixels += event.Position - event.PreviousPosition;
                                         })};
  Rig.Press(SCREEN_CENTRE);
  // Short steps, so that the drag may not begin at the first one. The movement up to the beginning
  // is then part of the first Transformed event.
  for (const float x : {4, 8, 12, 16}) Rig.MoveTo(SCREEN_CENTRE + Vector2(x, 0));
  Rig.RunFrames(3);  // the pointer does not move
  // The pointer is 14 pixels beyond the last move. This rest must be reported before the gesture
  // ends.
  Rig.Release(SCREEN_CENTRE + Vector2(30, 0));
  EXPECT_EQ(transformedPixels, Vector2(30, 0));
  // DeltaPixels is computed before the state changes, so listeners of StateChanged can already
  // read it.
  EXPECT_EQ(stateChangedPixels, Vector2(30, 0));
  EXPECT_EQ(movedPixels, Vector2(30, 0));
}

TEST_F(TouchGestures, RaisesPointerLeftAfterLastPointerLeaves) {
  auto& tracker = Parent->Add<PointerTracker>();
  std::string trackerEvents;
  bool hidesParentOnEntry = false;
  const auto subscriptions =
      std::vector{tracker.PointerEntered.Subscribe([&](const PointerEvent&) {
                    trackerEvents += "in ";
                    if (hidesParentOnEntry) Parent->SetActive(false);
                  }),
                  tracker.PointerLeft.Subscribe([&](const PointerEvent&) { trackerEvents += "out "; })};
  Rig.RunFrames();
  // The touch enters and leaves the box while the pointer in the screen centre stays on it. The
  // tracker must report neither, as the object is never without a pointer.
  Rig.Tap(SCREEN_CENTRE);
  Rig.RunFrames();
  EXPECT_EQ(trackerEvents, "in ");
  Parent->SetActive(false);
  // From now on, the listener deactivates the object while PointerEntered is still being raised.
  // PointerLeft must follow even then.
  hidesParentOnEntry = true;
  Parent->SetActive(true);
  Rig.Press(SCREEN_CENTRE);
  Rig.Release(SCREEN_CENTRE);
  // The first pair ends with the deactivation by the test, the second one with the deactivation by
  // the listener. The rest of the touch adds no events.
  EXPECT_EQ(trackerEvents, "in out in out ");
}

// A gesture that is recognised as soon as its object is pressed, like a slider in a scrolling list.
class PressGesture : public Gesture {
 protected:
  void OnPressed(const PointerEvent&) override { SetState(GestureState::Began); }
};

TEST_F(TouchGestures, GestureRecognisedAtPressCancelsOthers) {
  auto& pressGesture = Box->Add<PressGesture>();
  auto& parentDrag = Parent->Add<TransformGesture>();
  int parentMoveCount = 0;
  const auto subscription = parentDrag.Transformed.Subscribe([&] { ++parentMoveCount; });
  // The parent's drag gets this press, too, but the gesture of the box is recognised at once and
  // cancels it. The 60 pixels that follow must not move the parent.
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(0, 60));
  // Stays in Began during the move, because PressGesture does not set another state.
  EXPECT_EQ(pressGesture.State(), GestureState::Began);
  EXPECT_EQ(parentMoveCount, 0);
  Rig.Release(SCREEN_CENTRE + Vector2(0, 60));
}

TEST_F(TouchGestures, SecondPointerDoesNotMoveDraggedObject) {
  auto& transformGesture = Box->Add<TransformGesture>();
  float totalScale = 1;
  Vector2 movedPixels(0);
  const auto subscription = transformGesture.Transformed.Subscribe([&] {
    totalScale *= transformGesture.DeltaScale;
    movedPixels += transformGesture.DeltaPixels;
  });
  Rig.Press(SCREEN_CENTRE);
  Rig.MoveTo(SCREEN_CENTRE + Vector2(30, 0));
  // In one frame, the first pointer moves 20 pixels further and a second one is added 100 pixels
  // to its left.
  Rig.AddTouch(TouchPhase::Moved, SCREEN_CENTRE + Vector2(50, 0), 0);
  Rig.AddTouch(TouchPhase::Began, SCREEN_CENTRE - Vector2(50, 0), 1);
  Rig.RunInputFrame();
  // The moves add up to 30 + 20 = 50 pixels. The centre jumps from x = 250 to x = 200 when the
  // second pointer arrives, but OnPressed stores the positions again, so this is not reported. The
  // scale stays 1 for the same reason.
  EXPECT_EQ(movedPixels, Vector2(50, 0));
  EXPECT_EQ(totalScale, 1);
  // Release runs the frame, so both pointers are released together.
  Rig.AddTouch(TouchPhase::Ended, SCREEN_CENTRE, 1);
  Rig.Release(SCREEN_CENTRE + Vector2(50, 0));
}

// The copied tap may succeed together with the copied transform gesture, but not with the original one.
TEST_F(TouchGestures, CopiedGestureKeepsItsSettings) {
  auto& tap = Box->Add<TapGesture>();
  tap.RequiredTaps = 2;
  tap.AllowSimultaneous(Parent->Add<TransformGesture>());
  const auto parentCopy = Copy(*Parent);
  // The tap gesture is on the copy of the box, which is a child of the copied parent.
  const auto* tapCopy = parentCopy->GetInChildren<TapGesture>();
  EXPECT_EQ(tapCopy->RequiredTaps, 2);
  // The permission was given for the original drag. In the copy it must refer to the copied drag,
  // or the copied tap would be cancelled by its own parent.
  EXPECT_TRUE(tapCopy->IsSimultaneousAllowed(*parentCopy->Get<TransformGesture>()));
  EXPECT_FALSE(tapCopy->IsSimultaneousAllowed(*Parent->Get<TransformGesture>()));
}

}  // namespace
}  // namespace plom
