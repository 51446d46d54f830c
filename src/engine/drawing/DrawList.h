// What one camera sees in one frame, in the order in which it is drawn.
#pragma once

#include <vector>

#include "Camera.h"
#include "Frustum.h"
#include "Renderer.h"

namespace plom {

struct DrawItem {
  // An outline first marks the shape in the stencil, then is drawn where the mark is not.
  enum class Pass : std::uint8_t { Plain, Mark, Around };

  const Material* Look;
  const Mesh* Shape;
  const Texture* Picture;  // in place of the material's main texture, or none
  std::uint32_t Submesh;
  Pass Step;
  std::uint8_t Mark;
  bool IsMirrored;
  Matrix4 Place;
  Vector4 Tint;

  bool CanBatchWith(const DrawItem& other) const;
};

class DrawList {
 public:
  // Begins anew; a list that is kept needs no new memory.
  void Fill(const Camera& camera);

  // The mesh with the renderer's materials, one for each submesh.
  void Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& place, const Vector4& tint = Vector4(1),
           const Texture* picture = nullptr);

  // Whether the mesh with these materials hides all that lies behind it: now, or while nothing of the scene is faded.
  bool IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);
  static bool CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);

  const Vector3& EyePosition() const { return _position; }
  const std::vector<const DrawItem*>& Sorted() const { return _sorted; }
  int ObjectCount() const { return _objects; }

 private:
  struct Order {
    std::uint64_t First;   // queue, then distance or look
    std::uint64_t Second;  // mesh
    std::uint32_t Item;
    bool operator<(const Order& other) const;
  };
  void AddItem(const DrawItem& item, int queue, float distance);
  bool IsDrawnOpaque(const DrawItem& item);
  bool IsUnfaded(const Material::Look& look);
  void Sort();

  Vector3 _position{0}, _forward{0};
  int _objects = 0;
  std::uint8_t _lastMark = 0;
  const ShaderDescription* _fadeShader = nullptr;  // whose global fade is known
  float _globalFade = 1;
  std::vector<DrawItem> _items;
  std::vector<Order> _order;
  std::vector<const DrawItem*> _sorted;
};

}  // namespace plom
