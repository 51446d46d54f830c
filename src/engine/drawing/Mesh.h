// Triangles (or lines) with what the shaders read of them.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Colour.h"
#include "Placement.h"

namespace plom {

enum class MeshTopology { Triangles, Lines, Points };

struct Submesh {
  std::vector<std::uint32_t> Indices;  // clockwise triangles face the viewer
  MeshTopology Topology = MeshTopology::Triangles;
};

// A value: fill it, then hand it to a Mesh.
struct MeshData {
  std::vector<Vector3> Positions;
  std::vector<Vector3> Normals;  // empty or one for each position
  std::vector<Vector4> Uv0;      // two or four floats used; empty or one for each position
  std::vector<Colour> Colours;   // empty or one for each position
  std::vector<Submesh> Submeshes{1};

  std::vector<std::uint32_t>& Indices() { return Submeshes.front().Indices; }
  const std::vector<std::uint32_t>& Indices() const { return Submeshes.front().Indices; }
  void RecalculateNormals();
};

class Mesh {
 public:
  explicit Mesh(MeshData data);  // std::invalid_argument when an index or a length does not fit
  ~Mesh();

  const MeshData& Data() const { return _data; }
  void SetData(MeshData data);
  const Bounds& LocalBounds() const { return _bounds; }
  bool IsOpaque() const { return _isOpaque; }  // as far as its own colours tell
  // Raised whenever a mesh that somebody watches gets new data.
  static std::uint64_t WatchedChanges() { return _watchedChanges; }
  void Watch() const { _isWatched = true; }
  // Gives its corners up once the graphics device has them: for what nobody else reads.
  void KeepOnlyOnGpu() { _isOnlyDrawn = true; }
  std::uint32_t Version() const { return _version; }  // raised by each change, and never that of another mesh
  std::uint64_t Number() const { return _number; }    // of no other mesh, ever

 private:
  friend class GpuMesh;
  mutable MeshData _data;
  Bounds _bounds;
  bool _isOpaque = true;
  bool _isOnlyDrawn = false;
  inline static std::uint64_t _watchedChanges = 0;
  mutable bool _isWatched = false;
  std::uint32_t _version = 0;
  std::uint64_t _number;
  mutable std::shared_ptr<void> _onDevice;  // the graphics device's side of it
};

using MeshPtr = std::shared_ptr<Mesh>;

// Shared unit shapes: 1 × 1 × 1 about the origin; the cylinder 1 high, the quad facing -z, the plane facing up.
MeshPtr CubeMesh();
MeshPtr SphereMesh();
MeshPtr CylinderMesh();
MeshPtr QuadMesh();
MeshPtr PlaneMesh();

}  // namespace plom
