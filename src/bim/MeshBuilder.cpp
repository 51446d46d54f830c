/*
 * Builds scene objects from converted chunks, spread over as many frames as the budget requires.
 * OnEveryFrame gets a chunk through EnsureCurrentChunk, waits for its textures, and calls
 * BuildNextMesh until each mesh has its object; then it publishes that the chunk is rendered.
 * _currentChunk and _builtObjects keep an unfinished chunk between frames, and the number of built
 * objects is also the index of the next mesh.
 */
#include "MeshBuilder.h"

#include "MeshBatch.h"

namespace plom {

void MeshBuilder::OnEveryFrame() {
  int remainingBudget = _frameBudget.MaxCostPerFrame;
  // A budget of exactly 0 still allows one more object. With a maximum of 100 and objects that
  // cost 60, the budget falls to 40 and then to -20, so two are built.
  while (remainingBudget >= 0 && EnsureCurrentChunk()) {
    // Copied, because the node is still needed after _currentChunk has been released.
    const BimNodePtr node = _currentChunk->Node;
    try {
      // Asked only before the first object, so a chunk that has been started does not wait for
      // textures again.
      if (_builtObjects.empty() && !AreTexturesReady(_currentChunk->ConversionJob->Result())) {
        for (const ConvertedChunk* readyChunk : _dependencies.BinConverter->PeekReadyChunks())
          AreTexturesReady(*readyChunk);  // requests the preparation of its textures
        return;
      }
      remainingBudget -= BuildNextMesh();
    } catch (...) {
      // Released before the callback, so that the same chunk is not tried again if the callback
      // throws.
      _currentChunk.reset();
      _dependencies.OnNodeFailed(*node, std::current_exception());
      continue;
    }
    // An empty chunk passes this test at once, so its message is sent although nothing was built.
    if (_builtObjects.size() < _currentChunk->ConversionJob->Result().size()) continue;
    if (!_builtObjects.empty()) _dependencies.ContainerOf(*node).GetOrAdd<MeshBatch>().MergeAfterDelay();
    const bool isChunkIncomplete =
        std::ranges::any_of(_currentChunk->ConversionJob->Result(), &ConvertedMesh::IsIncomplete);
    // Releases the chunk before the messages are sent: if a listener throws, the next frame builds the next chunk.
    _currentChunk.reset();
    if (isChunkIncomplete) _dependencies.Hub->Publish(BimNodeEndedMessage{node->CompositeId, true});
    _dependencies.Hub->Publish(BimNodeChunkRenderedMessage{node->CompositeId});
  }
}

// Takes the next chunk from the converter, unless a chunk is still being built. Returns false if no chunk is ready.
bool MeshBuilder::EnsureCurrentChunk() {
  // Runs before each mesh, so a stopped node is dropped even halfway through its chunk, and no
  // message is sent for it.
  if (_currentChunk && _currentChunk->Stop.stop_requested()) _currentChunk.reset();
  if (_currentChunk) return true;
  _currentChunk = _dependencies.BinConverter->TryGetResult();
  _builtObjects.clear();
  return _currentChunk.has_value();
}

// Checks all textures of the chunk, even if the first is not ready, because the check also requests their preparation.
bool MeshBuilder::AreTexturesReady(const ConvertedChunk& chunk) const {
  bool areTexturesReady = true;
  for (const ConvertedMesh& mesh : chunk)
    for (const MaterialDescription& description : mesh.SubmeshMaterials)
      for (const TextureMap& textureMap : description.TextureMaps)
        areTexturesReady &= _dependencies.Textures->IsReady(textureMap.Texture);
  return areTexturesReady;
}

int MeshBuilder::BuildNextMesh() {
  const BimNodeViewModel& node = *_currentChunk->Node;
  const ConvertedChunk& chunk = _currentChunk->ConversionJob->Result();
  if (chunk.empty()) return 0;
  // A parent is looked up among the objects built so far, so it must come before its children in
  // the chunk.
  const ConvertedMesh& mesh = chunk[_builtObjects.size()];
  SceneObject& parentObject =
      mesh.Parent < 0 ? _dependencies.ContainerOf(node) : *_builtObjects[static_cast<std::size_t>(mesh.Parent)];
  const auto meshObject = SceneObject::Create(mesh.ElementId, &parentObject);
  // Meshes without a shape are recorded too, or the parent indices would no longer match.
  _builtObjects.push_back(meshObject);
  meshObject->SetLocalPosition(mesh.Position);
  meshObject->SetLocalRotation(mesh.Rotation);
  meshObject->SetLocalScale(mesh.Scale);
  if (!mesh.Shape) return _frameBudget.ObjectCost(node, 0);
  auto& renderer = meshObject->Add<MeshRenderer>();
  renderer.SetSharedMesh(mesh.Shape);
  renderer.SetSharedMaterials(MaterialsFor(mesh));
  // The first submesh decides for the whole mesh; one of lines or points cannot be selected.
  const bool hasTriangles = mesh.Shape->Data().Submeshes.front().Topology == MeshTopology::Triangles;
  if (node.IsInteractive && hasTriangles)
    _dependencies.InteractionConfigurator.SetupInteraction(*meshObject, mesh.ElementId, node);
  return _frameBudget.ObjectCost(node, mesh.Shape->Data().Positions.size());
}

std::vector<MaterialPtr> MeshBuilder::MaterialsFor(const ConvertedMesh& mesh) const {
  const auto materialOf = [this](const MaterialDescription& description) {
    return _dependencies.MaterialFactory->GetMaterialForModel(*_currentChunk->Node, description);
  };
  // A mesh without descriptions still gets one material, made from the default description.
  if (mesh.SubmeshMaterials.empty()) return {materialOf({})};
  std::vector<MaterialPtr> materials;
  std::ranges::transform(mesh.SubmeshMaterials, std::back_inserter(materials), materialOf);
  return materials;
}

}  // namespace plom
