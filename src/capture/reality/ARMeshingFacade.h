// What the phone understands of its surroundings as one mesh. It stands on the origin of the phone's own frame.
#pragma once

#include "Component.h"
#include "Mesh.h"

namespace plom {

class ARMeshingFacade : public Component {
 public:
  static bool IsMeshingSupported();
  void StartProcessing();
  MeshData StopProcessing();  // in world space, with normals

  void OnDestroyed() override { StopProcessing(); }
};

}  // namespace plom
