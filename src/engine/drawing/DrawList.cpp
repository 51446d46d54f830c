#include "DrawList.h"

#include <bit>

#include "RendererList.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

constexpr std::uint8_t SHARED_STENCIL_VALUE = 255;
constexpr const char* SILHOUETTE = "SILHOUETTE";

// Returns a number that sorts in the same order as the float.
std::uint32_t ToSortable(float value) {
  const auto bits = std::bit_cast<std::uint32_t>(value);
  return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

}  // namespace

bool DrawItem::CanBatchWith(const DrawItem& other) const {
  return Mesh == other.Mesh && Submesh == other.Submesh && Texture == other.Texture && IsMirrored == other.IsMirrored &&
         RenderPass == other.RenderPass && StencilValue == other.StencilValue &&
         Material->CurrentRenderState().Key == other.Material->CurrentRenderState().Key;
}

bool DrawList::SortKey::operator<(const SortKey& other) const {
  if (First != other.First) return First < other.First;
  if (Second != other.Second) return Second < other.Second;
  return ItemIndex < other.ItemIndex;
}

void DrawList::Fill(const Camera& camera) {
  _cameraPosition = camera.Object().Position();
  _cameraForward = camera.Object().Forward();
  _objectCount = 0;
  _lastStencilValue = 0;
  _fadeShader = nullptr;
  _items.clear();
  _sortKeys.clear();
  RendererList::OfScene().VisitInView(camera.ProjectionMatrix() * camera.ViewMatrix(), [&](const Renderer& renderer) {
    if (!(camera.LayerMask >> renderer.Object().Layer() & 1)) return;
    ++_objectCount;
    renderer.AddTo(*this);
  });
  Sort();
}

void DrawList::Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& localToWorld, const Vector4& tint,
                   const Texture* texture) {
  const auto& materials = renderer.SharedMaterials();
  if (materials.empty()) return;
  const float distance = glm::dot(renderer.CachedBounds().Centre() - _cameraPosition, _cameraForward);
  const bool isMirrored = glm::determinant(glm::mat3(localToWorld)) < 0;
  const auto submeshes = static_cast<std::uint32_t>(mesh.Data().Submeshes.size());
  for (std::uint32_t i = 0; i < submeshes; ++i) {
    const Material* material = materials[std::min<std::size_t>(i, materials.size() - 1)].get();
    if (!material || mesh.Data().Submeshes[i].Indices.empty()) continue;
    const Material::RenderState& state = material->CurrentRenderState();
    const Vector4 colour = tint * state.Tint;
    if (state.IsBlended && colour.w <= 0) continue;  // completely transparent
    DrawItem item{material, &mesh, texture, i, DrawItem::Pass::Normal, 0, isMirrored, localToWorld, colour};
    if (state.Shader->OutlineCopies == 0) {
      AddItem(item, state.Queue, distance);
      continue;
    }
    // With the keyword SILHOUETTE, all shapes share one outline. Without it, each shape has its own.
    const bool hasCommonOutline = material->IsKeywordEnabled(SILHOUETTE);
    _lastStencilValue = static_cast<std::uint8_t>(_lastStencilValue % (SHARED_STENCIL_VALUE - 1) + 1);
    item.StencilValue = hasCommonOutline ? SHARED_STENCIL_VALUE : _lastStencilValue;
    item.RenderPass = DrawItem::Pass::Stencil;
    AddItem(item, state.Queue, distance);
    item.RenderPass = DrawItem::Pass::Outline;
    AddItem(item, state.Queue + (hasCommonOutline ? 1 : 0), distance);
  }
}

void DrawList::AddItem(const DrawItem& item, int queue, float distance) {
  constexpr int MINIMUM_QUEUE = -32768;
  const Material::RenderState& state = item.Material->CurrentRenderState();
  const auto queueBits = static_cast<std::uint64_t>(std::clamp(queue, MINIMUM_QUEUE, -MINIMUM_QUEUE) - MINIMUM_QUEUE)
                         << 33;
  const auto index = static_cast<std::uint32_t>(_items.size());
  if (state.IsBlended && !IsDrawnOpaque(item))
    _sortKeys.push_back({queueBits | std::uint64_t{1} << 32 | ToSortable(-distance), 0, index});
  else
    _sortKeys.push_back(
        {queueBits | state.Key >> 32, item.Mesh->Number() << 8 | item.Submesh % 128 << 1 | item.IsMirrored, index});
  _items.push_back(item);
}

// Returns true if the item hides everything behind it, although its shader blends. Such items are drawn before the
// blended ones of their queue, and equal items together.
bool DrawList::IsDrawnOpaque(const DrawItem& item) {
  const Material::RenderState& state = item.Material->CurrentRenderState();
  return state.MayBeOpaque && !item.Texture && item.Tint.w >= 1 && item.Mesh->IsOpaque() && IsUnfaded(state);
}

bool DrawList::IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  return CanBeOpaque(materials, mesh) && std::ranges::all_of(materials, [this](const MaterialPtr& material) {
           const Material::RenderState& state = material->CurrentRenderState();
           return !state.IsBlended || IsUnfaded(state);
         });
}

bool DrawList::CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  return !materials.empty() && std::ranges::all_of(materials, [&](const MaterialPtr& material) {
    if (!material) return false;
    const Material::RenderState& state = material->CurrentRenderState();
    return !state.IsBlended || (state.MayBeOpaque && state.Tint.w >= 1 && mesh.IsOpaque());
  });
}

bool DrawList::IsUnfaded(const Material::RenderState& state) {
  if (state.OwnFade) return *state.OwnFade >= 1;
  if (_fadeShader != state.Shader) {
    _fadeShader = state.Shader;
    const ShaderValue* value = FindGlobal(state.Shader->Fade);
    if (!value) value = FindValue(state.Shader->Defaults, state.Shader->Fade);
    const float* number = value ? std::get_if<float>(value) : nullptr;
    _globalFade = number ? *number : 0;
  }
  return _globalFade >= 1;
}

void DrawList::Sort() {
  std::sort(_sortKeys.begin(), _sortKeys.end());
  _sortedItems.clear();
  for (const SortKey& key : _sortKeys) _sortedItems.push_back(&_items[key.ItemIndex]);
}

}  // namespace plom
