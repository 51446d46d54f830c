// Keeps the user at the same place in the scene, even when walking: the scene moves horizontally with the camera.
// SetFixedLocationState() switches this on and off.
#pragma once

#include "Component.h"
#include "Placement.h"

namespace plom {

class FixedLocationControl : public Component {
 public:
  void SetFixedLocationState(bool isFixed);
  void OnEveryFrame() override;

 private:
  bool _fixedLocation = false;
  Vector3 _oldCameraPosition{0};
};

}  // namespace plom
