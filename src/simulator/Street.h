// The image of the phone's camera: a simple street, drawn from the phone's true position. If the application draws
// something in the wrong place, the difference is visible.
#pragma once

#include <memory>
#include <string>

#include "ArSession.h"
#include "Camera.h"
#include "Media.h"
#include "Renderer.h"
#include "SimulatedSystem.h"
#include "SimulatedWalk.h"

namespace plom {

class Street : public ICameraImage {
 public:
  Street(std::shared_ptr<SimulatedWalk> walk, std::shared_ptr<IArSession> ar,
         std::shared_ptr<const SimulatedPermissions> permissions)
      : _walk(std::move(walk)), _ar(std::move(ar)), _permissions(std::move(permissions)) {}

  // Adds the street to the current scene, on the layer BACKDROP_LAYER.
  void Build(const Scenario& scenario);
  // Draws the camera image as the background of this frame. If the user has refused the camera permission, the frame
  // has no camera image.
  void DrawCameraImage();

  CameraFrame Capture(int maximumWidth) override;
  // Holds a QR code in front of the camera. An empty text removes it.
  void ShowQrCode(const std::string& text);

 private:
  bool MayUseCamera() const { return !_permissions->IsPermissionRefused("CAMERA"); }

  std::shared_ptr<SimulatedWalk> _walk;
  std::shared_ptr<IArSession> _ar;
  std::shared_ptr<const SimulatedPermissions> _permissions;
  Ref<SceneObject> _root;
  Ref<Camera> _camera;
  Ref<SceneObject> _qrCode;
};

}  // namespace plom
