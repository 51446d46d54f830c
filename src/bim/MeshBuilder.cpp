#include "MeshBuilder.h"

#include "Renderer.h"

namespace plom {

void MeshBuilder::OnEveryFrame() {
  int budget = _pace.Budget;
  while (budget >= 0 && TakeChunk()) {
    const BimNodePtr node = _current->Node;
    try {
      budget -= BuildNext();
    } catch (...) {
      _current.reset();
      _neighbours.OnNodeFailed(*node, std::current_exception());
    }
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

int MeshBuilder::BuildNext() {
  const BimNodeViewModel& node = *_current->Node;
  const ConvertedChunk& chunk = _current->Conversion->Result();
  int cost = 0;
  if (_built.size() < chunk.size()) {
    const ConvertedMesh& mesh = chunk[_built.size()];
    SceneObject& parent =
        mesh.Parent < 0 ? _neighbours.ContainerOf(node) : *_built[static_cast<std::size_t>(mesh.Parent)];
    const auto object = SceneObject::Create(mesh.ElementId, &parent);
    _built.push_back(object);
    object->SetLocalPosition(mesh.Position);
    object->SetLocalRotation(mesh.Rotation);
    object->SetLocalScale(mesh.Scale);
    if (mesh.Shape) {
      auto& renderer = object->Add<MeshRenderer>();
      renderer.SetSharedMesh(mesh.Shape);
      renderer.SetSharedMaterials(MaterialsFor(mesh));
      if (node.IsInteractive) _neighbours.InteractionConfigurator.SetupInteraction(*object, mesh.ElementId, node);
    }
    cost = _pace.CostOf(node, mesh.Shape ? mesh.Shape->Data().Positions.size() : 0);
  }
  if (_built.size() == chunk.size()) {
    const std::string id = node.CompositeId;
    _current.reset();
    _neighbours.Hub->Publish(BimNodeChunkRenderedMessage{id});
  }
  return cost;
}

std::vector<MaterialPtr> MeshBuilder::MaterialsFor(const ConvertedMesh& mesh) const {
  const auto materialOf = [this](const MeshLook& look) {
    return _neighbours.MaterialFactory->GetMaterialForModel(*_current->Node, look);
  };
  if (mesh.Looks.empty()) return {materialOf({})};
  std::vector<MaterialPtr> materials;
  std::ranges::transform(mesh.Looks, std::back_inserter(materials), materialOf);
  return materials;
}

}  // namespace plom
