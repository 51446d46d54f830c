#include "DrawList.h"

#include <bit>

#include "RendererList.h"
#include "ShaderLibrary.h"

namespace plom {
namespace {

constexpr std::uint8_t SHARED_MARK = 255;
constexpr const char* SILHOUETTE = "SILHOUETTE";

// Numbers that rise with the float.
std::uint32_t Rising(float value) {
  const auto bits = std::bit_cast<std::uint32_t>(value);
  return bits & 0x80000000 ? ~bits : bits | 0x80000000;
}

}  // namespace

bool DrawItem::CanBatchWith(const DrawItem& other) const {
  return Shape == other.Shape && Submesh == other.Submesh && Picture == other.Picture &&
         IsMirrored == other.IsMirrored && Step == other.Step && Mark == other.Mark &&
         Look->CurrentLook().Key == other.Look->CurrentLook().Key;
}

bool DrawList::Order::operator<(const Order& other) const {
  if (First != other.First) return First < other.First;
  if (Second != other.Second) return Second < other.Second;
  return Item < other.Item;
}

void DrawList::Fill(const Camera& camera) {
  _position = camera.Object().Position();
  _forward = camera.Object().Forward();
  _objects = 0;
  _lastMark = 0;
  _fadeShader = nullptr;
  _items.clear();
  _order.clear();
  RendererList::OfScene().InView(camera.ProjectionMatrix() * camera.ViewMatrix(), [&](const Renderer& renderer) {
    if (!(camera.LayerMask >> renderer.Object().Layer() & 1)) return;
    ++_objects;
    renderer.AddTo(*this);
  });
  Sort();
}

void DrawList::Add(const Renderer& renderer, const Mesh& mesh, const Matrix4& place, const Vector4& tint,
                   const Texture* picture) {
  const auto& materials = renderer.SharedMaterials();
  if (materials.empty()) return;
  const float distance = glm::dot(renderer.CachedBounds().Centre() - _position, _forward);
  const bool isMirrored = glm::determinant(glm::mat3(place)) < 0;
  const auto submeshes = static_cast<std::uint32_t>(mesh.Data().Submeshes.size());
  for (std::uint32_t i = 0; i < submeshes; ++i) {
    const Material* material = materials[std::min<std::size_t>(i, materials.size() - 1)].get();
    if (!material || mesh.Data().Submeshes[i].Indices.empty()) continue;
    const Material::Look& look = material->CurrentLook();
    const Vector4 colour = tint * look.Tint;
    if (look.IsBlended && colour.w <= 0) continue;  // wholly transparent
    DrawItem item{material, &mesh, picture, i, DrawItem::Pass::Plain, 0, isMirrored, place, colour};
    if (look.Shader->OutlineCopies == 0) {
      AddItem(item, look.Queue, distance);
      continue;
    }
    // Each is outlined by itself, or all together by their common silhouette.
    const bool isTogether = material->IsKeywordEnabled(SILHOUETTE);
    _lastMark = static_cast<std::uint8_t>(_lastMark % (SHARED_MARK - 1) + 1);
    item.Mark = isTogether ? SHARED_MARK : _lastMark;
    item.Step = DrawItem::Pass::Mark;
    AddItem(item, look.Queue, distance);
    item.Step = DrawItem::Pass::Around;
    AddItem(item, look.Queue + (isTogether ? 1 : 0), distance);
  }
}

void DrawList::AddItem(const DrawItem& item, int queue, float distance) {
  constexpr int LOWEST_QUEUE = -32768;
  const Material::Look& look = item.Look->CurrentLook();
  const auto place = static_cast<std::uint64_t>(std::clamp(queue, LOWEST_QUEUE, -LOWEST_QUEUE) - LOWEST_QUEUE) << 33;
  const auto index = static_cast<std::uint32_t>(_items.size());
  if (look.IsBlended && !IsDrawnOpaque(item))
    _order.push_back({place | std::uint64_t{1} << 32 | Rising(-distance), 0, index});
  else
    _order.push_back(
        {place | look.Key >> 32, item.Shape->Number() << 8 | item.Submesh % 128 << 1 | item.IsMirrored, index});
  _items.push_back(item);
}

// Whether it hides all that lies behind it, though its shader blends. Such things come first, and equal ones together.
bool DrawList::IsDrawnOpaque(const DrawItem& item) {
  const Material::Look& look = item.Look->CurrentLook();
  return look.MayBeOpaque && !item.Picture && item.Tint.w >= 1 && item.Shape->IsOpaque() && IsUnfaded(look);
}

bool DrawList::IsDrawnOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  return CanBeOpaque(materials, mesh) && std::ranges::all_of(materials, [this](const MaterialPtr& material) {
           const Material::Look& look = material->CurrentLook();
           return !look.IsBlended || IsUnfaded(look);
         });
}

bool DrawList::CanBeOpaque(const std::vector<MaterialPtr>& materials, const Mesh& mesh) {
  return !materials.empty() && std::ranges::all_of(materials, [&](const MaterialPtr& material) {
    if (!material) return false;
    const Material::Look& look = material->CurrentLook();
    return !look.IsBlended || (look.MayBeOpaque && look.Tint.w >= 1 && mesh.IsOpaque());
  });
}

bool DrawList::IsUnfaded(const Material::Look& look) {
  if (look.OwnFade) return *look.OwnFade >= 1;
  if (_fadeShader != look.Shader) {
    _fadeShader = look.Shader;
    const ShaderValue* value = FindGlobal(look.Shader->Fade);
    if (!value) value = FindValue(look.Shader->Defaults, look.Shader->Fade);
    const float* number = value ? std::get_if<float>(value) : nullptr;
    _globalFade = number ? *number : 0;
  }
  return _globalFade >= 1;
}

void DrawList::Sort() {
  std::sort(_order.begin(), _order.end());
  _sorted.clear();
  for (const Order& order : _order) _sorted.push_back(&_items[order.Item]);
}

}  // namespace plom
