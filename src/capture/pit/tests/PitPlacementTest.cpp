#include "PitViewMovementScreen.h"
#include "PitViewTypeConfigurator.h"
#include "SceneRoom.h"

namespace plom {
namespace {

TEST_F(SceneRoomTest, AFingerMovesAPitAsFarOnEachPhone) {
  const auto& pits = SceneObject::Create("MainScene")->Add<PitViewTypeConfigurator>();
  Instantiate(&BuildPitViewMovementScreen, "PitMovement");
  Eye->SetEuler({45, 0, 0});
  Rig.Wait(0.3);
  for (const float pixels : {10.0f, 20.0f}) {  // a millimetre
    Phone.Screen->Dots = pixels * 25.4f;
    const Vector2 start(200, 300);
    Rig.Press(start);
    Rig.MoveTo(start + Vector2(0, pixels));
    const Vector3 before = pits.Configuration().Position;
    Rig.MoveTo(start + Vector2(0, 21 * pixels));
    EXPECT_NEAR(glm::distance(pits.Configuration().Position, before), 1, 0.01) << pixels;
    Rig.Lift(start);
  }
}

}  // namespace
}  // namespace plom
