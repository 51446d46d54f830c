#include "ArCamera.h"

#include "ArSession.h"
#include "Camera.h"
#include "Graphics.h"
#include "Phone.h"

namespace plom {
namespace {

class ArCamera : public Component {
 public:
  void OnFirstFrame() override { CurrentPhone().Ar->Start(); }
  void OnEveryFrame() override {
    const IArSession& arSession = *CurrentPhone().Ar;
    const Pose pose = arSession.CameraPose();
    Object().SetLocalPosition(pose.Position);
    Object().SetLocalRotation(pose.Rotation);
    Camera& camera = *Object().Get<Camera>();
    // Uses the screen's aspect ratio. For videos with another aspect ratio, Camera crops this projection.
    const Vector2 screenSize = ScreenSize();
    camera.Projection = arSession.CameraProjection(screenSize.x / screenSize.y, camera.NearMetres, camera.FarMetres);
  }
};

}  // namespace

void BuildArCamera(SceneObject& origin) {
  const auto camera = SceneObject::Create("MainCamera", &origin);
  camera->SetTag("MainCamera");
  camera->Add<Camera>().ClearMode = Camera::Clear::Background;
  camera->Add<ArCamera>();
}

}  // namespace plom
