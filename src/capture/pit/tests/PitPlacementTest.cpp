/*
 * Swipes on a simulated phone and measures how the pit moves over the ground.
 */
#include "DemoSceneTest.h"
#include "PitViewMovementScreen.h"
#include "PitViewTypeConfigurator.h"

namespace plom {
namespace {

TEST_F(DemoSceneTest, SwipeMovesPitEquallyOnAllPhones) {
  const auto& configurator = SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  Instantiate(&BuildPitViewMovementScreen, "PitMovement");
  CameraObject->SetEuler({45, 0, 0});
  Rig.Wait(0.3);
  for (const float pixelsPerMillimetre : {10.0f, 20.0f}) {
    Phone.Screen->PixelsPerInch = pixelsPerMillimetre * 25.4f;
    const Vector2 swipeStart(200, 300);
    Rig.Press(swipeStart);
    Rig.MoveTo(swipeStart + Vector2(0, 5 * pixelsPerMillimetre));
    // Taken after a first move of 5 mm, so the pit already follows swipes and not the aimed point.
    const Vector3 startPosition = configurator.Configuration().Position;
    Rig.MoveTo(swipeStart + Vector2(0, 25 * pixelsPerMillimetre));
    // The finger moves from 5 to 25 mm, and 20 mm at 0.05 metres per millimetre are 1 m on either
    // screen.
    EXPECT_NEAR(glm::distance(configurator.Configuration().Position, startPosition), 1, 0.01) << pixelsPerMillimetre;
    Rig.Release(swipeStart);
  }
}

TEST_F(DemoSceneTest, FirstSwipeDoesNotMakePitJump) {
  const auto& configurator = SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  Instantiate(&BuildPitViewMovementScreen, "PitMovement");
  CameraObject->SetEuler({60, 0, 0});
  Rig.Wait(0.3);
  const Vector3 aimedPosition = configurator.Configuration().Position;
  Rig.Press({200, 300});
  Rig.Wait(0.3);
  // One pixel is enough to switch from aiming to swiping.
  Rig.MoveTo({200, 301});
  EXPECT_LT(glm::distance(configurator.Configuration().Position, aimedPosition), 0.05f);
  Rig.Release({200, 301});
}

}  // namespace
}  // namespace plom
