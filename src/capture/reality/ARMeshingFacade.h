// Scans the surroundings into one mesh. Add this component to the object at the origin of the tracking session.
#pragma once

#include "Component.h"
#include "Mesh.h"

namespace plom {

class ARMeshingFacade : public Component {
 public:
  static bool IsMeshingSupported();
  void StartProcessing();     // starts to scan
  MeshData StopProcessing();  // ends the scan; returns the mesh in world space, with normals

  void OnDestroyed() override { StopProcessing(); }
};

}  // namespace plom
