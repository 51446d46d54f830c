// What the phone's camera sees: a plain street drawn from where the phone truly is. Whatever the application draws at
// the wrong place is seen to be wrong.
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

  // Into the scene of the running engine, on the backdrop's layer.
  void Build(const Scenario& scenario);
  // Draws the camera image for the frame that is about to be drawn; there is none while the camera is refused.
  void Draw();

  CameraFrame Capture(int maximumWidth) override;
  // Holds a QR code before the camera; empty text takes it away.
  void ShowQrCode(const std::string& text);

 private:
  bool MaySee() const { return !_permissions->IsRefused("CAMERA"); }

  std::shared_ptr<SimulatedWalk> _walk;
  std::shared_ptr<IArSession> _ar;
  std::shared_ptr<const SimulatedPermissions> _permissions;
  Ref<SceneObject> _root;
  Ref<Camera> _camera;
  Ref<SceneObject> _code;
};

}  // namespace plom
