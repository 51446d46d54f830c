// Meshes: triangles, lines or points with normals, texture coordinates and colours.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Colour.h"
#include "Placement.h"

namespace plom {

enum class MeshTopology { Triangles, Lines, Points };

struct Submesh {
  std::vector<std::uint32_t> Indices;  // triangles are visible from the side on which their vertices are clockwise
  MeshTopology Topology = MeshTopology::Triangles;
};

// The content of a mesh: fill it, then pass it to a Mesh.
struct MeshData {
  std::vector<Vector3> Positions;
  std::vector<Vector3> Normals;  // empty or one for each position
  std::vector<Vector4> Uv0;      // texture coordinates; empty or one for each position
  std::vector<Colour> Colours;   // empty or one for each position
  std::vector<Submesh> Submeshes{1};

  std::vector<std::uint32_t>& Indices() { return Submeshes.front().Indices; }
  const std::vector<std::uint32_t>& Indices() const { return Submeshes.front().Indices; }
  void RecalculateNormals();
};

class Mesh {
 public:
  explicit Mesh(MeshData data);  // throws std::invalid_argument if an index is too large, or a list has a wrong length
  ~Mesh();

  const MeshData& Data() const { return _data; }
  void SetData(MeshData data);
  const Bounds& LocalBounds() const { return _bounds; }
  bool IsOpaque() const { return _isOpaque; }  // true if no vertex colour is transparent
  // Returns how often SetData() has changed meshes for which WatchForChanges() was called, in total.
  static std::uint64_t WatchedMeshChangeCount() { return _watchedMeshChangeCount; }
  void WatchForChanges() const { _isWatched = true; }
  // Frees the vertices in main memory after their upload to the graphics device. Only for meshes whose data is not read
  // again.
  void KeepOnlyOnGpu() { _keepsOnlyGpuCopy = true; }
  std::uint32_t Version() const { return _version; }    // changes with the data; no two meshes have the same version
  std::uint64_t UniqueId() const { return _uniqueId; }  // unique: no other mesh ever has it

 private:
  friend class GpuMesh;
  mutable MeshData _data;
  Bounds _bounds;
  bool _isOpaque = true;
  bool _keepsOnlyGpuCopy = false;
  inline static std::uint64_t _watchedMeshChangeCount = 0;
  mutable bool _isWatched = false;
  std::uint32_t _version = 0;
  std::uint64_t _uniqueId;
  mutable std::shared_ptr<void> _gpuMesh;  // a GpuMesh
};

using MeshPtr = std::shared_ptr<Mesh>;

// Shared shapes of size 1, centred on the origin. The quad faces -z, the plane faces up.
MeshPtr CubeMesh();
MeshPtr SphereMesh();
MeshPtr CylinderMesh();
MeshPtr QuadMesh();
MeshPtr PlaneMesh();

}  // namespace plom
