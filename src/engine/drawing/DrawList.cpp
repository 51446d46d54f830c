/*
 * Collects the visible submeshes of a camera's view and sorts them for drawing.
 * CollectItemsInView() asks each visible renderer to add itself, which leads through Add() to
 * AddItem(), where each item gets a sort key. Opaque items are grouped by material and mesh, so
 * that neighbours can share a batch; transparent ones go from far to near behind them in the same
 * queue. The sorted list points into the item list and is valid until the next collection.
 */
#include "DrawList.h"

#include <bit>

#include "RendererList.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

constexpr std::uint8_t SILHOUETTE_STENCIL_VALUE = 255;
constexpr const char* SILHOUETTE_KEYWORD = "SILHOUETTE";

// Returns a number that sorts in the same order as the float.
std::uint32_t ToSortableBits(float value) {
  const auto bits = std::bit_cast<std::uint32_t>(value);
  // Negative floats have their bits inverted, as their magnitude grows downwards; others get the
  // top bit. So -2, -1 and 1 become 0x3FFFFFFF, 0x407FFFFF and 0xBF800000, in rising order.
  return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

}  // namespace

bool DrawItem::CanBatchWith(const DrawItem& other) const {
  // LocalToWorld and Tint are not compared, so they may differ between the items of a batch.
  return Mesh == other.Mesh && SubmeshIndex == other.SubmeshIndex && Texture == other.Texture &&
         IsMirrored == other.IsMirrored && RenderPass == other.RenderPass && StencilValue == other.StencilValue &&
         Material->CurrentRenderState().Key == other.Material->CurrentRenderState().Key;
}

bool DrawList::SortKey::operator<(const SortKey& other) const {
  if (PrimaryKey != other.PrimaryKey) return PrimaryKey < other.PrimaryKey;
  if (SecondaryKey != other.SecondaryKey) return SecondaryKey < other.SecondaryKey;
  // The order of adding decides between equal keys. The outline passes need this, as std::sort
  // does not keep the order of equal elements.
  return ItemIndex < other.ItemIndex;
}

void DrawList::CollectItemsInView(const Camera& camera) {
  // The position and direction must be set before the visit, since Add() computes distances from
  // them.
  _cameraPosition = camera.Object().Position();
  _cameraForward = camera.Object().Forward();
  _objectCount = 0;
  _lastStencilValue = 0;
  // Forgets the cached opacity, so that a global value changed since the last collection is read
  // again.
  _globalOpacityShader = nullptr;
  _items.clear();
  _sortKeys.clear();
  RendererList::OfScene().VisitInView(camera.ProjectionMatrix() * camera.ViewMatrix(), [&](const Renderer& renderer) {
    if (!(camera.LayerMask >> renderer.Object().Layer() & 1)) return;
    ++_objectCount;
    renderer.AddToDrawList(*this);
  });
  SortItems();
}

void DrawList::Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& localToWorld, const Vector4& tint,
                   const Texture* texture) {
  const auto& materials = renderer.SharedMaterials();
  if (materials.empty()) return;
  const float cameraDistance = glm::dot(renderer.CachedBounds().Centre() - _cameraPosition, _cameraForward);
  const bool isMirrored = glm::determinant(glm::mat3(localToWorld)) < 0;
  const auto submeshCount = static_cast<std::uint32_t>(mesh.Data().Submeshes.size());
  for (std::uint32_t i = 0; i < submeshCount; ++i) {
    // If there are fewer materials than submeshes, the last one serves the rest: two materials on
    // three submeshes are used as 0, 1, 1.
    const Material* material = materials[std::min<std::size_t>(i, materials.size() - 1)].get();
    if (!material || mesh.Data().Submeshes[i].Indices.empty()) continue;
    const Material::RenderState& renderState = material->CurrentRenderState();
    const Vector4 totalTint = tint * renderState.Tint;
    if (renderState.IsBlended && totalTint.w <= 0) continue;  // completely transparent
    DrawItem item{material, &mesh, texture, i, DrawItem::Pass::Normal, 0, isMirrored, localToWorld, totalTint};
    if (renderState.Shader->OutlineCopies == 0) {
      AddItem(item, renderState.Queue, cameraDistance);
      continue;
    }
    // With the keyword SILHOUETTE, all shapes share one outline. Without it, each shape has its own.
    const bool hasCommonOutline = material->IsKeywordEnabled(SILHOUETTE_KEYWORD);
    // Runs through 1 to 254 and starts again at 1, since 254 % 254 + 1 = 1. The value 255 stays
    // reserved for the common outline, and 0 for normal items.
    _lastStencilValue = static_cast<std::uint8_t>(_lastStencilValue % (SILHOUETTE_STENCIL_VALUE - 1) + 1);
    item.StencilValue = hasCommonOutline ? SILHOUETTE_STENCIL_VALUE : _lastStencilValue;
    item.RenderPass = DrawItem::Pass::Stencil;
    AddItem(item, renderState.Queue, cameraDistance);
    item.RenderPass = DrawItem::Pass::Outline;
    // A common outline waits for the next queue, so that the shapes of this queue are in the
    // stencil buffer first. Otherwise both passes have equal keys, and the stencil pass goes first
    // because it was added first.
    AddItem(item, renderState.Queue + (hasCommonOutline ? 1 : 0), cameraDistance);
  }
}

void DrawList::AddItem(const DrawItem& item, int queue, float cameraDistance) {
  constexpr int MINIMUM_QUEUE = -32768;
  const Material::RenderState& renderState = item.Material->CurrentRenderState();
  const auto queueBits = static_cast<std::uint64_t>(std::clamp(queue, MINIMUM_QUEUE, -MINIMUM_QUEUE) - MINIMUM_QUEUE)
                         << 33;
  const auto itemIndex = static_cast<std::uint32_t>(_items.size());
  if (renderState.IsBlended && !IsDrawnOpaque(item))
    _sortKeys.push_back({queueBits | std::uint64_t{1} << 32 | ToSortableBits(-cameraDistance), 0, itemIndex});
  else
    _sortKeys.push_back({queueBits | renderState.Key >> 32,
                         item.Mesh->UniqueId() << 8 | item.SubmeshIndex % 128 << 1 | item.IsMirrored, itemIndex});
  _items.push_back(item);
}

// For items whose shader blends: returns true if nothing in the item is transparent, so it hides everything behind it.
// AddItem() sorts such items by material and mesh, and puts them before the transparent items of their queue.
bool DrawList::IsDrawnOpaque(const DrawItem& item) {
  const Material::RenderState& renderState = item.Material->CurrentRenderState();
  return renderState.IsOpaqueAtFullOpacity && !item.Texture && item.Tint.w >= 1 && item.Mesh->IsOpaque() &&
         HasFullOpacity(renderState);
}

bool DrawList::IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  // CanBeOpaque() must run first: it rejects null materials, which the second check would
  // dereference.
  return CanBeOpaque(materials, mesh) && std::ranges::all_of(materials, [this](const MaterialPtr& material) {
           const Material::RenderState& renderState = material->CurrentRenderState();
           return !renderState.IsBlended || HasFullOpacity(renderState);
         });
}

bool DrawList::CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  return !materials.empty() && std::ranges::all_of(materials, [&](const MaterialPtr& material) {
    if (!material) return false;
    const Material::RenderState& renderState = material->CurrentRenderState();
    return !renderState.IsBlended || (renderState.IsOpaqueAtFullOpacity && renderState.Tint.w >= 1 && mesh.IsOpaque());
  });
}

bool DrawList::HasFullOpacity(const Material::RenderState& renderState) {
  if (renderState.OwnOpacity) return *renderState.OwnOpacity >= 1;
  // The material's own opacity goes first, then the global value, then the shader's default.
  // Without a float value, the opacity counts as 0, so the item is sorted as transparent. The
  // result is kept for following items with the same shader.
  if (_globalOpacityShader != renderState.Shader) {
    _globalOpacityShader = renderState.Shader;
    const ShaderValue* opacityValue = FindGlobalShaderValue(renderState.Shader->OpacityProperty);
    if (!opacityValue) opacityValue = FindValue(renderState.Shader->Defaults, renderState.Shader->OpacityProperty);
    const float* opacity = opacityValue ? std::get_if<float>(opacityValue) : nullptr;
    _globalOpacity = opacity ? *opacity : 0;
  }
  return _globalOpacity >= 1;
}

void DrawList::SortItems() {
  std::sort(_sortKeys.begin(), _sortKeys.end());
  _sortedItems.clear();
  // Pointers are taken only now, because adding to _items may move its elements.
  for (const SortKey& key : _sortKeys) _sortedItems.push_back(&_items[key.ItemIndex]);
}

}  // namespace plom
