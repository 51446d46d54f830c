// Creates the scene objects of converted meshes. The work in each frame is limited, so that the frame rate stays high.
#pragma once

#include "BimDataProgressTracker.h"
#include "BimModelsMaterialsManager.h"
#include "ModelTextures.h"
#include "NodePlacement.h"

namespace plom {

class MeshBuilder : public Component {
 public:
  // The maximum cost of the objects that are created in one frame, and the cost of one object. The last object in a
  // frame may exceed the maximum.
  struct FrameBudget {
    int MaxCostPerFrame;
    int (*ObjectCost)(const BimNodeViewModel& node, std::size_t vertexCount);
  };
  struct Dependencies {
    std::shared_ptr<BaseBinConverter> BinConverter;
    std::shared_ptr<BimModelsMaterialsManager> MaterialFactory;
    std::shared_ptr<ModelTextures> Textures;
    std::shared_ptr<MessageHub> Hub;
    SceneInteractionConfigurator InteractionConfigurator;
    std::function<SceneObject&(const BimNodeViewModel& node)> ContainerOf;
    // Called with the reason if a node cannot be built.
    std::function<void(const BimNodeViewModel& node, std::exception_ptr)> OnNodeFailed;
  };

  MeshBuilder(Dependencies dependencies, FrameBudget budget)
      : _dependencies(std::move(dependencies)), _frameBudget(budget) {}
  void OnEveryFrame() override;

 private:
  bool EnsureCurrentChunk();
  bool AreTexturesReady(const ConvertedChunk& chunk) const;
  int BuildNextMesh();  // returns the cost of the new object
  std::vector<MaterialPtr> MaterialsFor(const ConvertedMesh& mesh) const;

  const Dependencies _dependencies;
  const FrameBudget _frameBudget;
  std::optional<BaseBinConverter::QueuedChunk> _currentChunk;  // the chunk that is being built
  std::vector<Ref<SceneObject>> _builtObjects;                 // objects that were already created for _currentChunk
};

}  // namespace plom
