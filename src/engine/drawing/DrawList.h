// Everything that one camera sees in one frame, in drawing order.
#pragma once

#include <vector>

#include "Camera.h"
#include "Frustum.h"
#include "Renderer.h"

namespace plom {

struct DrawItem {
  // Outlines are drawn in two passes: Stencil writes the shape to the stencil buffer, Outline draws only beside the
  // shape.
  enum class Pass : std::uint8_t { Normal, Stencil, Outline };

  const plom::Material* Material;
  const plom::Mesh* Mesh;
  const plom::Texture* Texture;  // replaces the material's main texture, unless null
  std::uint32_t SubmeshIndex;
  Pass RenderPass;
  std::uint8_t StencilValue;
  bool IsMirrored;
  Matrix4 LocalToWorld;
  Vector4 Tint;

  bool CanBatchWith(const DrawItem& other) const;
};

class DrawList {
 public:
  // Replaces the items by everything that this camera sees, in drawing order.
  void CollectItemsInView(const Camera& camera);

  // Adds a mesh with the renderer's materials, one for each submesh. `texture` replaces their main texture, unless
  // null.
  void Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& localToWorld, const Vector4& tint = Vector4(1),
           const Texture* texture = nullptr);

  // Returns true if a mesh with these materials hides everything behind it.
  bool IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);
  // The same as IsDrawnOpaque(), but ignores opacity properties: see "fade" in ShaderLibrary.h.
  static bool CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);

  const Vector3& CameraPosition() const { return _cameraPosition; }
  const std::vector<const DrawItem*>& SortedItems() const { return _sortedItems; }
  int ObjectCount() const { return _objectCount; }

 private:
  struct SortKey {
    std::uint64_t PrimaryKey;    // the queue, then the material if opaque, else the distance
    std::uint64_t SecondaryKey;  // mesh and submesh if opaque, else 0
    std::uint32_t ItemIndex;
    bool operator<(const SortKey& other) const;
  };
  void AddItem(const DrawItem& item, int queue, float cameraDistance);
  bool IsDrawnOpaque(const DrawItem& item);
  bool HasFullOpacity(const Material::RenderState& renderState);
  void SortItems();

  Vector3 _cameraPosition{0}, _cameraForward{0};
  int _objectCount = 0;
  std::uint8_t _lastStencilValue = 0;
  const ShaderDescription* _globalOpacityShader = nullptr;  // the shader to which _globalOpacity belongs
  float _globalOpacity = 1;
  std::vector<DrawItem> _items;
  std::vector<SortKey> _sortKeys;
  std::vector<const DrawItem*> _sortedItems;
};

}  // namespace plom
