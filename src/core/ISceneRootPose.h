// Where the scene root stands: the object whose local axes are east, up and north of the scene's geographic origin.
#pragma once

#include "Placement.h"

namespace plom {

class ISceneRootPose {
 public:
  virtual ~ISceneRootPose() = default;
  virtual Vector3 GetSceneRootPosition() const = 0;           // world
  virtual Quaternion GetSceneRootGlobalRotation() const = 0;  // world
};

}  // namespace plom
