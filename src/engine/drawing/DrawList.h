// Everything that one camera sees in one frame, in drawing order.
#pragma once

#include <vector>

#include "Camera.h"
#include "Frustum.h"
#include "Renderer.h"

namespace plom {

struct DrawItem {
  // An outline needs two passes: the first writes the shape to the stencil buffer, the second draws round the shape.
  enum class Pass : std::uint8_t { Normal, Stencil, Outline };

  const plom::Material* Material;
  const plom::Mesh* Mesh;
  const plom::Texture* Texture;  // replaces the material's main texture, unless null
  std::uint32_t Submesh;
  Pass RenderPass;
  std::uint8_t StencilValue;
  bool IsMirrored;
  Matrix4 LocalToWorld;
  Vector4 Tint;

  bool CanBatchWith(const DrawItem& other) const;
};

class DrawList {
 public:
  // Replaces the content by what this camera sees, and reuses the memory.
  void Fill(const Camera& camera);

  // Adds a mesh with the renderer's materials, one for each submesh. A texture replaces the main texture of the
  // materials.
  void Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& localToWorld, const Vector4& tint = Vector4(1),
           const Texture* texture = nullptr);

  // Returns true if a mesh with these materials hides everything behind it.
  bool IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);
  // Returns true if a mesh with these materials would hide everything behind it as long as nothing is faded.
  static bool CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh);

  const Vector3& CameraPosition() const { return _cameraPosition; }
  const std::vector<const DrawItem*>& Sorted() const { return _sortedItems; }
  int ObjectCount() const { return _objectCount; }

 private:
  struct SortKey {
    std::uint64_t First;   // queue, then distance (for blended items) or material
    std::uint64_t Second;  // mesh and submesh; 0 for blended items
    std::uint32_t ItemIndex;
    bool operator<(const SortKey& other) const;
  };
  void AddItem(const DrawItem& item, int queue, float distance);
  bool IsDrawnOpaque(const DrawItem& item);
  bool IsUnfaded(const Material::RenderState& state);
  void Sort();

  Vector3 _cameraPosition{0}, _cameraForward{0};
  int _objectCount = 0;
  std::uint8_t _lastStencilValue = 0;
  const ShaderDescription* _fadeShader = nullptr;  // the shader whose fade value is cached in _globalFade
  float _globalFade = 1;
  std::vector<DrawItem> _items;
  std::vector<SortKey> _sortKeys;
  std::vector<const DrawItem*> _sortedItems;
};

}  // namespace plom
