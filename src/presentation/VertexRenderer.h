// Components that create the meshes of lines, pipes and areas from a list of vertices. Positions are in the object's
// local space, in metres.
#pragma once

#include <functional>
#include <vector>

#include "Jobs.h"
#include "Renderer.h"

namespace plom {

// The object gets a MeshRenderer and normally a collider. The mesh is created at the end of the frame, and again only
// after Rebuild(). If there are many vertices, this takes some frames. With fewer than two vertices there is no mesh.
class VertexRenderer : public Component {
 public:
  const std::vector<Vector3>& Vertices() const { return _vertices; }
  virtual void SetVertices(std::vector<Vector3> vertices);  // an existing mesh stays until Rebuild()
  void Rebuild();
  bool IsBuilt() const { return _hasMesh && !_needsRebuild; }

  void OnCreated() override;
  void OnEndOfFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // CreateMeshMaker() returns a function that creates the mesh. This function may run on any thread, so it must contain
  // copies of all data. CreateMeshMaker() is only called with two or more vertices.
  using MeshMaker = std::function<MeshData()>;
  virtual MeshMaker CreateMeshMaker() = 0;
  virtual std::size_t MaxVerticesPerFrame() const { return 1000; }  // larger meshes are created on another thread
  virtual void OnMeshBuilt() {}

 private:
  void Show(MeshPtr mesh);

  std::vector<Vector3> _vertices;
  bool _hasMesh = false;
  bool _needsRebuild = true;               // the mesh must be created, or created again
  std::shared_ptr<Job<MeshPtr>> _meshJob;  // creates a large mesh; null if none is in progress
};

// Base class for pipes, cables, plain lines and marks on the ground.
class AbstractLineRenderer : public VertexRenderer {
 public:
  virtual float TopHeightAboveLine() const { return 0; }  // metres from the vertices up to the top of the mesh
  // Returns the top of the line at the place that is nearest to the point. Both are world positions. If isFromAbove is
  // true, only the horizontal distance counts.
  Vector3 FindLineTopNear(const Vector3& point, bool isFromAbove) const;
};
class AbstractAreaRenderer : public VertexRenderer {};

// Draws a plain line: a flat strip, or one with vertical sides if it has a height.
class PlainLineRenderer : public AbstractLineRenderer {
 public:
  void Init(float extrude, float radius);  // metres; the radius is half the width
  float TopHeightAboveLine() const override { return std::max(_extrude, 0.0f); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;

 private:
  float _extrude = 0;
  float _radius = 0;
};

// A pipe with straight segments, open at both ends.
class TubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;       // metres
  int CrossSegments = 3;  // sides of the cross-section
  float TopHeightAboveLine() const override { return Radius; }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;
};

// A pipe with three sides and rounded bends. SetVertices() removes consecutive duplicates.
class SmoothTubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;  // metres
  void SetVertices(std::vector<Vector3> vertices) override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;
};

// Draws an area: a polygon, extruded by its height, with flat shading.
class AreaRenderer : public AbstractAreaRenderer {
 public:
  void Init(float extrude, bool barycentricDataNeeded);
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker CreateMeshMaker() override;
  std::size_t MaxVerticesPerFrame() const override { return 200; }  // fewer than for lines, as areas are slower

 private:
  float _extrude = 0;
  bool _barycentricDataNeeded = false;
};

}  // namespace plom
