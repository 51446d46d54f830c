// What one camera sees in one frame, in the order in which it is drawn.
#pragma once

#include <vector>

#include "Camera.h"
#include "Renderer.h"

namespace plom {

struct DrawItem {
  const Material* Look;
  Mesh* Shape;
  std::uint32_t Submesh;
  int Queue;
  bool IsBlended;
  bool IsMirrored;
  std::size_t Key;  // equal for what can be drawn in one call
  float Distance;   // metres along the view
  Matrix4 Place;
  Vector4 Tint;
};

class DrawList {
 public:
  DrawList(const Camera& camera, std::uint64_t frame);

  void Add(const Renderer& renderer, Mesh& mesh, const Matrix4& place, const Vector4& tint = Vector4(1));
  // For shapes that differ for each camera; they live as long as the list.
  void AddOwned(const Renderer& renderer, MeshData data);

  const Camera& Eye() const { return _camera; }
  // Opaque things first, then the blended ones from far to near.
  const std::vector<DrawItem>& Sorted();
  int ObjectCount() const { return _objects; }

 private:
  const Camera& _camera;
  Vector3 _position, _forward;
  std::uint64_t _frame;
  int _objects = 0;
  std::vector<DrawItem> _items;
  std::vector<MeshPtr> _owned;
};

}  // namespace plom
