// What lies under the centre of the screen.
#pragma once

#include "Rays.h"

namespace plom {

class ICursorState {
 public:
  virtual ~ICursorState() = default;
  virtual Vector3 GetFocusPoint() const = 0;       // 100 m ahead when nothing is hit
  virtual Ref<SceneObject> HitObject() const = 0;  // or none
  virtual const RayHit& HitInfo() const = 0;       // all zero when nothing is hit
  virtual bool IsGazingAtObject() const = 0;
};

}  // namespace plom
