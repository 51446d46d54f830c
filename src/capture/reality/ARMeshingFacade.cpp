#include "ARMeshingFacade.h"

#include "ArSession.h"
#include "Phone.h"
#include "SceneObject.h"

namespace plom {

bool ARMeshingFacade::IsMeshingSupported() {
  const auto& session = CurrentPhone().Ar;
  return session && session->IsMeshingSupported();
}

void ARMeshingFacade::StartProcessing() { CurrentPhone().Ar->SetMeshingEnabled(true); }

MeshData ARMeshingFacade::StopProcessing() {
  MeshData combinedMesh;
  const auto& session = CurrentPhone().Ar;
  if (!session) return combinedMesh;
  for (const ArMeshChunk& chunk : session->Meshes()) {
    const auto firstVertex = static_cast<std::uint32_t>(combinedMesh.Positions.size());
    for (const Vector3& position : chunk.Positions) combinedMesh.Positions.push_back(Object().ToWorld(position));
    for (const std::uint32_t index : chunk.Indices) combinedMesh.Indices().push_back(firstVertex + index);
  }
  session->SetMeshingEnabled(false);
  combinedMesh.RecalculateNormals();
  return combinedMesh;
}

}  // namespace plom
