// A component that merges small opaque meshes of all objects below its own, to draw them in one call for each material.
// The objects keep their renderers. If a merged object changes, all objects are drawn separately for one second and
// then merged again. They are also drawn separately while the opacity of their materials is below 1. Mesh::SetData()
// must not be called for the original meshes after the merge.
#pragma once

#include "Renderer.h"

namespace plom {

class MeshBatch : public Renderer {
 public:
  // Merges the meshes one second after the last call of this function.
  void MergeAfterDelay();

  Bounds TransformedBounds(const Matrix4& localToFrame) const override;
  void AddToDrawList(DrawList& list) const override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  friend class Renderer;
  struct Part {
    Ref<MeshRenderer> SourceRenderer;
    MeshPtr Mesh;
    Matrix4 LocalToBatch;
    std::vector<MaterialPtr> Materials;
    bool operator==(const Part&) const = default;
  };
  struct MergedMesh {  // small enough to be uploaded within one frame
    MeshPtr Mesh;
    std::size_t FirstPart, EndPart;  // indices in _parts; EndPart is the one after the last
  };

  void UnmergeTemporarily();
  std::vector<Part> FindParts() const;
  void Merge();
  void BuildMergedMeshes();
  void Unmerge();  // from now on, each part is drawn separately

  std::vector<Part> _parts;
  std::vector<MergedMesh> _mergedMeshes;  // built from the meshes of _parts
  bool _areMeshesMerged = false;
};

}  // namespace plom
