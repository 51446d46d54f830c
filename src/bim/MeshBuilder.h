// Puts converted meshes into the scene, a bounded amount in each frame, so that the picture never stalls.
#pragma once

#include "BimDataProgressTracker.h"
#include "BimModelsMaterialsManager.h"
#include "ModelTextures.h"
#include "NodePlacement.h"

namespace plom {

class MeshBuilder : public Component {
 public:
  // What the objects of one kind of node cost, and how much of that fits into a frame. The last one may exceed it.
  struct FrameBudget {
    int Budget;
    int (*CostOf)(const BimNodeViewModel& node, std::size_t vertices);
  };
  struct Dependencies {
    std::shared_ptr<BaseBinConverter> BinConverter;
    std::shared_ptr<BimModelsMaterialsManager> MaterialFactory;
    std::shared_ptr<ModelTextures> Pictures;
    std::shared_ptr<MessageHub> Hub;
    SceneInteractionConfigurator InteractionConfigurator;
    std::function<SceneObject&(const BimNodeViewModel& node)> ContainerOf;
    // A node that cannot be built, and why.
    std::function<void(const BimNodeViewModel& node, std::exception_ptr)> OnNodeFailed;
  };

  MeshBuilder(Dependencies neighbours, FrameBudget pace) : _neighbours(std::move(neighbours)), _pace(pace) {}
  void OnEveryFrame() override;

 private:
  bool TakeChunk();
  bool HasPictures(const ConvertedChunk& chunk) const;
  int BuildNext();
  std::vector<MaterialPtr> MaterialsFor(const ConvertedMesh& mesh) const;

  const Dependencies _neighbours;
  const FrameBudget _pace;
  std::optional<BaseBinConverter::Result> _current;  // the chunk that is being built
  std::vector<Ref<SceneObject>> _built;              // of its meshes
};

}  // namespace plom
