// While on, the scene follows each horizontal step of the camera, so that walking leads nowhere in it.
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
