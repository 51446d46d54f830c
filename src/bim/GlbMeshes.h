// The meshes of a glTF file, each in one piece with its surfaces.
#pragma once

#include "GlbSurfaces.h"
#include "GlbUnpacking.h"

namespace plom {

struct GlbMesh {
  MeshPtr Shape;  // none: nothing of it can be drawn
  std::vector<MaterialDescription> SubmeshMaterials;
};

// Where the corners of a mesh go: to their places round that origin, or with the bones that hold them.
struct GlbMeshPose {
  glm::dvec3 Origin{0};
  std::vector<float> Weights = {};  // of the mesh's targets; none: its own ones
  std::vector<glm::dmat4> Bones = {};
};

class GlbMeshes {
 public:
  GlbMeshes(const GlbFile& file, VertexBudget& budget) : _file(file), _budget(budget), _surfaces(file) {}

  GlbMesh Read(std::uint32_t mesh, GlbMeshPose setting);
  // Why something has been left out; empty when nothing has.
  const std::string& Missing() const { return _missing; }

 private:
  MeshData Read(const GltfPrimitive& primitive, const GlbSurfaces::Surface& surface, const GlbMeshPose& setting);
  void Morph(const GltfPrimitive& primitive, const std::vector<float>& weights, const std::string& name,
             const std::vector<std::uint32_t>& used, std::vector<Vector4>& values);
  Submesh SubmeshOf(const GltfPrimitive& primitive, std::uint32_t positions,
                    const std::optional<UnpackedMesh>& unpacked);

  const GlbFile& _file;
  VertexBudget& _budget;
  GlbSurfaces _surfaces;
  std::string _missing;
};

// The file's x goes to the left when seen along its z.
inline Vector3 Mirrored(const glm::dvec3& place) { return {-place.x, place.y, place.z}; }

}  // namespace plom
