#include "ARMeshingFacade.h"

#include "ArSession.h"
#include "Phone.h"
#include "SceneObject.h"

namespace plom {

bool ARMeshingFacade::IsMeshingSupported() {
  const auto& session = CurrentPhone().Ar;
  return session && session->IsMeshingSupported();
}

void ARMeshingFacade::StartProcessing() { CurrentPhone().Ar->SetMeshing(true); }

MeshData ARMeshingFacade::StopProcessing() {
  MeshData combined;
  const auto& session = CurrentPhone().Ar;
  if (!session) return combined;
  for (const ArMeshChunk& chunk : session->Meshes()) {
    const auto firstVertex = static_cast<std::uint32_t>(combined.Positions.size());
    for (const Vector3& position : chunk.Positions) combined.Positions.push_back(Object().ToWorld(position));
    for (const std::uint32_t index : chunk.Indices) combined.Indices().push_back(firstVertex + index);
  }
  session->SetMeshing(false);
  combined.RecalculateNormals();
  return combined;
}

}  // namespace plom
