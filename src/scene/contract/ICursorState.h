// Provides the object and the position at the centre of the screen, where the user aims.
#pragma once

#include "Rays.h"

namespace plom {

class ICursorState {
 public:
  virtual ~ICursorState() = default;
  virtual Vector3 GetFocusPoint() const = 0;       // 100 m in front of the camera if there is no object
  virtual Ref<SceneObject> HitObject() const = 0;  // null if there is no object
  virtual const RayHit& HitInfo() const = 0;       // all values are 0 if there is no object
  virtual bool IsGazingAtObject() const = 0;
};

}  // namespace plom
