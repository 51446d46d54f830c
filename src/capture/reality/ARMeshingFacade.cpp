/*
 * Joins the chunks that the phone's AR session has scanned into one mesh.
 */
#include "ARMeshingFacade.h"

#include "ArSession.h"
#include "Phone.h"
#include "SceneObject.h"

namespace plom {

bool ARMeshingFacade::IsMeshingSupported() {
  const auto& arSession = CurrentPhone().Ar;
  return arSession && arSession->IsMeshingSupported();
}

// Needs an existing session, which IsMeshingSupported confirms.
void ARMeshingFacade::StartProcessing() { CurrentPhone().Ar->SetMeshingEnabled(true); }

MeshData ARMeshingFacade::StopProcessing() {
  MeshData combinedMesh;
  const auto& arSession = CurrentPhone().Ar;
  if (!arSession) return combinedMesh;
  for (const ArMeshChunk& chunk : arSession->Meshes()) {
    // Indices count from 0 in each chunk. If earlier chunks hold 4 vertices, index 2 becomes 6.
    const auto firstVertex = static_cast<std::uint32_t>(combinedMesh.Positions.size());
    for (const Vector3& vertexPosition : chunk.Positions)
      combinedMesh.Positions.push_back(Object().ToWorld(vertexPosition));
    for (const std::uint32_t index : chunk.Indices) combinedMesh.Indices().push_back(firstVertex + index);
  }
  // Comes after the copying, since the chunks are read from the session.
  arSession->SetMeshingEnabled(false);
  combinedMesh.RecalculateNormals();
  return combinedMesh;
}

}  // namespace plom
