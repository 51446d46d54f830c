#include "DemoSceneTest.h"
#include "PitViewMovementScreen.h"
#include "PitViewTypeConfigurator.h"

namespace plom {
namespace {

TEST_F(DemoSceneTest, AFingerMovesAPitAsFarOnEachPhone) {
  const auto& pits = SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  Instantiate(&BuildPitViewMovementScreen, "PitMovement");
  Eye->SetEuler({45, 0, 0});
  Rig.Wait(0.3);
  for (const float pixels : {10.0f, 20.0f}) {  // a millimetre
    Phone.Screen->PixelsPerInch = pixels * 25.4f;
    const Vector2 start(200, 300);
    Rig.Press(start);
    Rig.MoveTo(start + Vector2(0, 5 * pixels));
    const Vector3 before = pits.Configuration().Position;
    Rig.MoveTo(start + Vector2(0, 25 * pixels));
    EXPECT_NEAR(glm::distance(pits.Configuration().Position, before), 1, 0.01) << pixels;
    Rig.Lift(start);
  }
}

TEST_F(DemoSceneTest, AFingerMovesAPitFromWhereItLies) {
  const auto& pits = SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  Instantiate(&BuildPitViewMovementScreen, "PitMovement");
  Eye->SetEuler({60, 0, 0});
  Rig.Wait(0.3);
  const Vector3 aimed = pits.Configuration().Position;
  Rig.Press({200, 300});
  Rig.Wait(0.3);
  Rig.MoveTo({200, 301});
  EXPECT_LT(glm::distance(pits.Configuration().Position, aimed), 0.05f);
  Rig.Lift({200, 301});
}

}  // namespace
}  // namespace plom
