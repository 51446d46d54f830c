#include "MeshBuilder.h"

#include "MeshBatch.h"

namespace plom {

void MeshBuilder::OnEveryFrame() {
  int budget = _pace.Budget;
  while (budget >= 0 && TakeChunk()) {
    const BimNodePtr node = _current->Node;
    try {
      if (_built.empty() && !HasPictures(_current->Conversion->Result())) {
        for (const ConvertedChunk* next : _neighbours.BinConverter->Upcoming()) HasPictures(*next);
        return;
      }
      budget -= BuildNext();
    } catch (...) {
      _current.reset();
      _neighbours.OnNodeFailed(*node, std::current_exception());
      continue;
    }
    if (_built.size() < _current->Conversion->Result().size()) continue;
    if (!_built.empty()) _neighbours.ContainerOf(*node).GetOrAdd<MeshBatch>().MergeWhenStable();
    const bool isIncomplete = std::ranges::any_of(_current->Conversion->Result(), &ConvertedMesh::IsIncomplete);
    _current.reset();
    if (isIncomplete) _neighbours.Hub->Publish(BimNodeEndedMessage{node->CompositeId, true});
    // Whatever goes wrong with those who hear of it, the chunk stands.
    _neighbours.Hub->Publish(BimNodeChunkRenderedMessage{node->CompositeId});
  }
}

// False while none is ready.
bool MeshBuilder::TakeChunk() {
  if (_current && _current->Stop.stop_requested()) _current.reset();
  if (_current) return true;
  _current = _neighbours.BinConverter->TryGetResult();
  _built.clear();
  return _current.has_value();
}

// Those that are missing are made ready together.
bool MeshBuilder::HasPictures(const ConvertedChunk& chunk) const {
  bool hasAll = true;
  for (const ConvertedMesh& mesh : chunk)
    for (const MaterialDescription& look : mesh.SubmeshMaterials)
      for (const TextureMap& map : look.Maps) hasAll &= _neighbours.Pictures->IsReady(map.Picture);
  return hasAll;
}

int MeshBuilder::BuildNext() {
  const BimNodeViewModel& node = *_current->Node;
  const ConvertedChunk& chunk = _current->Conversion->Result();
  if (chunk.empty()) return 0;
  const ConvertedMesh& mesh = chunk[_built.size()];
  SceneObject& parent =
      mesh.Parent < 0 ? _neighbours.ContainerOf(node) : *_built[static_cast<std::size_t>(mesh.Parent)];
  const auto object = SceneObject::Create(mesh.ElementId, &parent);
  _built.push_back(object);
  object->SetLocalPosition(mesh.Position);
  object->SetLocalRotation(mesh.Rotation);
  object->SetLocalScale(mesh.Scale);
  if (!mesh.Shape) return _pace.CostOf(node, 0);
  auto& renderer = object->Add<MeshRenderer>();
  renderer.SetSharedMesh(mesh.Shape);
  renderer.SetSharedMaterials(MaterialsFor(mesh));
  const bool hasSurface = mesh.Shape->Data().Submeshes.front().Topology == MeshTopology::Triangles;
  if (node.IsInteractive && hasSurface)
    _neighbours.InteractionConfigurator.SetupInteraction(*object, mesh.ElementId, node);
  return _pace.CostOf(node, mesh.Shape->Data().Positions.size());
}

std::vector<MaterialPtr> MeshBuilder::MaterialsFor(const ConvertedMesh& mesh) const {
  const auto materialOf = [this](const MaterialDescription& look) {
    return _neighbours.MaterialFactory->GetMaterialForModel(*_current->Node, look);
  };
  if (mesh.SubmeshMaterials.empty()) return {materialOf({})};
  std::vector<MaterialPtr> materials;
  std::ranges::transform(mesh.SubmeshMaterials, std::back_inserter(materials), materialOf);
  return materials;
}

}  // namespace plom
