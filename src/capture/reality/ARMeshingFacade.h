// Scans the surroundings into one mesh. Add it to the object that is at the origin of the tracking session.
#pragma once

#include "Component.h"
#include "Mesh.h"

namespace plom {

class ARMeshingFacade : public Component {
 public:
  static bool IsMeshingSupported();
  void StartProcessing();
  MeshData StopProcessing();  // returns the mesh in world space, with normals

  void OnDestroyed() override { StopProcessing(); }
};

}  // namespace plom
