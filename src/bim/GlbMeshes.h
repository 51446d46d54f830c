// Reads the meshes of a glTF file. The primitives of a mesh become its submeshes.
#pragma once

#include "GlbDecompression.h"
#include "GlbSurfaces.h"

namespace plom {

struct GlbMesh {
  MeshPtr Shape;  // null if nothing can be drawn
  std::vector<MaterialDescription> SubmeshMaterials;
};

// How a mesh is read: the origin of its vertices, and the weights and bones that change its shape.
struct GlbMeshPose {
  glm::dvec3 Origin{0};
  std::vector<float> Weights = {};  // of the morph targets; empty: the mesh's default weights
  std::vector<glm::dmat4> BoneTransforms = {};
};

class GlbMeshes {
 public:
  GlbMeshes(const GlbFile& file, VertexBudget& budget) : _file(file), _vertexBudget(budget), _surfaces(file) {}

  GlbMesh ReadMesh(std::uint32_t meshIndex, GlbMeshPose pose);
  // Returns the reason why a part of the model was left out. Empty if the model is complete.
  const std::string& MissingPartsReason() const { return _missingPartsReason; }

 private:
  MeshData ReadPrimitive(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface, const GlbMeshPose& pose);
  void ApplyMorphTargets(const GltfPrimitive& primitive, const std::vector<float>& weights,
                         const std::string& attributeName, const std::vector<std::uint32_t>& usedVertices,
                         std::vector<Vector4>& values);
  Submesh ReadSubmesh(const GltfPrimitive& primitive, std::uint32_t positionAccessor,
                      const std::optional<DecompressedMesh>& decompressedMesh);

  const GlbFile& _file;
  VertexBudget& _vertexBudget;
  GlbSurfaces _surfaces;
  std::string _missingPartsReason;
};

// Mirrors x, as the file has right-handed axes and the scene left-handed ones.
inline Vector3 MirrorX(const glm::dvec3& position) { return {-position.x, position.y, position.z}; }

}  // namespace plom
