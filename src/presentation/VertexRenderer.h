// Shapes that are made of a list of vertices: lines, pipes and areas. Positions are local, in metres.
#pragma once

#include <vector>

#include "Renderer.h"

namespace plom {

// On an object with a MeshRenderer and, unless told otherwise, a collider. The mesh is made once, at the end of the
// frame, and anew after Rebuild. Fewer than two vertices have none.
class VertexRenderer : public Component {
 public:
  const std::vector<Vector3>& Vertices() const { return _vertices; }
  virtual void SetVertices(std::vector<Vector3> vertices);  // what is built stays until Rebuild
  void Rebuild();
  bool IsBuilt() const { return _isBuilt; }

  void OnCreated() override;
  void OnEndOfFrame() override;
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  // Asked for with at least two vertices.
  virtual MeshData MakeMesh() = 0;
  virtual void OnBuilt() {}

 private:
  std::vector<Vector3> _vertices;
  bool _isBuilt = false;
};

class AbstractLineRenderer : public VertexRenderer {};
class AbstractAreaRenderer : public VertexRenderer {};

// A flat band, or a closed one of some height.
class PlainLineRenderer : public AbstractLineRenderer {
 public:
  void Init(float extrude, float radius);  // metres; the radius is half the width
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshData MakeMesh() override;

 private:
  float _extrude = 0;
  float _radius = 0;
};

// A pipe of straight stretches, open at both ends.
class TubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;       // metres
  int CrossSegments = 3;  // sides of the cross-section
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshData MakeMesh() override;
};

// A pipe of three sides with rounded corners.
class SmoothTubeRenderer : public AbstractLineRenderer {
 public:
  float Radius = 1;  // metres
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshData MakeMesh() override;
};

// A polygon with a height, its faces shaded flat.
class AreaRenderer : public AbstractAreaRenderer {
 public:
  void Init(float extrude, bool barycentricDataNeeded);
  void CopyTo(Component& copy, const CopyMap& map) const override;

 protected:
  MeshData MakeMesh() override;

 private:
  float _extrude = 0;
  bool _barycentricDataNeeded = false;
};

}  // namespace plom
