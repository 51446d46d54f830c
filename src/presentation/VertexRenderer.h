// Shapes that are made of a list of vertices: lines, pipes and areas. Positions are local, in metres.
#pragma once

#include <functional>
#include <vector>

#include "Jobs.h"
#include "Renderer.h"

namespace plom {

// On an object with a MeshRenderer and, unless told otherwise, a collider. The mesh is made once, at the end of the
// frame, and anew after Rebuild; a long one comes a little later. Fewer than two vertices have none.
class VertexRenderer : public Component {
 public:
  const std::vector<Vector3>& Vertices() const { return _vertices; }
  virtual void SetVertices(std::vector<Vector3> vertices);  // what is built stays until Rebuild
  void Rebuild();
  bool IsBuilt() const { return _isBuilt && !_isAsked; }

  void OnCreated() override;
  void OnEndOfFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Asked for with at least two vertices. What it returns keeps copies of all it needs, as any thread may call it.
  using MeshMaker = std::function<MeshData()>;
  virtual MeshMaker PrepareMesh() = 0;
  virtual std::size_t MaxVerticesPerFrame() const { return 1000; }  // longer ones are made on another thread
  virtual void OnBuilt() {}

 private:
  void Show(MeshPtr mesh);

  std::vector<Vector3> _vertices;
  bool _isBuilt = false;
  bool _isAsked = true;                   // to build what it has not built yet
  std::shared_ptr<Job<MeshPtr>> _making;  // a long one, or none
};

// Pipes, cables and bands.
class AbstractLineRenderer : public VertexRenderer {
 public:
  virtual float TopAboveLine() const { return 0; }  // metres
  // Its top where it runs nearest to a point, both in the world. Heights don't count for who looks from above.
  Vector3 TopNear(const Vector3& point, bool isFromAbove) const;
};
class AbstractAreaRenderer : public VertexRenderer {};

// A flat band, or a closed one of some height.
class PlainLineRenderer : public AbstractLineRenderer {
 public:
  void Init(float extrude, float radius);  // metres; the radius is half the width
  float TopAboveLine() const override { return std::max(_extrude, 0.0f); }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;

 private:
  float _extrude = 0;
  float _radius = 0;
};

// A pipe of straight stretches, open at both ends.
class TubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;       // metres
  int CrossSegments = 3;  // sides of the cross-section
  float TopAboveLine() const override { return Radius; }
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;
};

// A pipe of three sides with rounded corners. Neighbours at the same place count once.
class SmoothTubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;  // metres
  void SetVertices(std::vector<Vector3> vertices) override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;
};

// A polygon with a height, its faces shaded flat.
class AreaRenderer : public AbstractAreaRenderer {
 public:
  void Init(float extrude, bool barycentricDataNeeded);
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshMaker PrepareMesh() override;
  std::size_t MaxVerticesPerFrame() const override { return 200; }  // their triangles take long to find

 private:
  float _extrude = 0;
  bool _barycentricDataNeeded = false;
};

}  // namespace plom
