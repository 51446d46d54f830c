// Merges the opaque meshes of all objects below its own, and draws them in one call for each material. Each merged
// object keeps its renderer. If one of them changes, all are drawn separately until nothing has changed for a second.
// They are also drawn separately while the batch is transparent. The data of a merged mesh must not change.
#pragma once

#include "Renderer.h"

namespace plom {

class MeshBatch : public Renderer {
 public:
  // Merges the meshes a second later. Each further call within that time starts the second again.
  void MergeWhenStable();

  Bounds BoundsAt(const Matrix4& localToFrame) const override;
  void AddTo(DrawList& list) const override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  friend class Renderer;
  struct Part {
    Ref<MeshRenderer> Source;
    MeshPtr Mesh;
    Matrix4 LocalToBatch;
    std::vector<MaterialPtr> Materials;
    bool operator==(const Part&) const = default;
  };
  struct MergedMesh {  // small enough to be uploaded within one frame
    MeshPtr Mesh;
    std::size_t FirstPart, EndPart;
  };

  void PartChanged();
  std::vector<Part> FindParts() const;
  void Merge();
  void BuildMergedMeshes();
  void Unmerge();  // each part is drawn separately again

  std::vector<Part> _parts;
  std::vector<MergedMesh> _mergedMeshes;  // contain the meshes of _parts
  bool _isMerged = false;
};

}  // namespace plom
