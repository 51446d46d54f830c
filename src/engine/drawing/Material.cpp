/*
 * Stores shader property values by name and condenses them, together with the keywords and the
 * queue, into a cached render state. Setters only store a value and mark that state as stale;
 * CurrentRenderState() rebuilds it on the next request, so several changes in a row cost one
 * rebuild. Getters return a default if a property is missing or holds another type. Global values
 * live in a separate map, and changing them leaves the cached states valid, because a state is
 * built from the material's own properties.
 */
#include "Material.h"

#include "ShaderLibrary.h"

namespace plom {
namespace {

// The comparison with this limit is strict, so queue 2500 is still opaque and 2501 is blended,
// unless the shader itself decides about blending.
constexpr int LAST_OPAQUE_QUEUE = 2500;
constexpr std::string_view MAIN_COLOUR_PROPERTY = "_Color";
constexpr std::string_view DEPTH_WRITE_PROPERTY = "_DepthWrite";
constexpr std::string_view SCALE_AND_OFFSET_SUFFIX = "Fit";
constexpr Vector4 DEFAULT_SCALE_AND_OFFSET{1, 1, 0, 0};  // scale 1, 1 and offset 0, 0

// The map is created on the first call, so it also exists for code that sets global values during
// static initialization.
ShaderValues& GlobalShaderValues() {
  static ShaderValues globals;
  return globals;
}

// A value of another type counts as missing and is not converted: GetFloat() returns 0 for a
// property that holds a vector.
template <class T>
T ValueOr(const ShaderValue* value, T fallback) {
  const T* typedValue = value ? std::get_if<T>(value) : nullptr;
  return typedValue ? *typedValue : fallback;
}

Vector4 ToVector(Colour colour) { return {colour.R, colour.G, colour.B, colour.A}; }

std::uint64_t HashOf(std::string_view text) { return std::hash<std::string_view>()(text); }

// Textures are hashed by their id, and a null texture gives 0. Values of other types are hashed as
// raw bytes, so such a type must not contain padding, whose content would change the hash.
std::uint64_t HashOf(const ShaderValue& value) {
  return std::visit(
      [](const auto& typedValue) -> std::uint64_t {
        using T = std::decay_t<decltype(typedValue)>;
        if constexpr (std::is_same_v<T, TexturePtr>)
          return typedValue ? typedValue->UniqueId() : 0;
        else
          return HashOf(std::string_view(reinterpret_cast<const char*>(&typedValue), sizeof typedValue));
      },
      value);
}

// The result depends on the order of the calls, so equal contents must be combined in equal order.
// The shift folds the upper half into the lower half, because a multiplication carries changes
// only towards higher bits.
std::uint64_t CombineHashes(std::uint64_t hash, std::uint64_t next) {
  constexpr std::uint64_t MULTIPLIER = 0x9E3779B97F4A7C15;
  hash = (hash ^ next) * MULTIPLIER;
  return hash ^ hash >> 32;
}

}  // namespace

const ShaderValue* FindGlobalShaderValue(std::string_view name) { return FindValue(GlobalShaderValues(), name); }

Material::Material(std::string shader) : _shaderName(std::move(shader)) {}

void Material::SetShader(std::string shader) {
  _shaderName = std::move(shader);
  _isRenderStateStale = true;
}

// Setting an equal value returns early and keeps the cached render state, so repeating the same
// value in each frame costs no rebuild. A value of another type is unequal and replaces the old
// one.
void Material::SetProperty(std::string_view name, ShaderValue value) {
  const auto property = _properties.find(name);
  if (property == _properties.end())
    _properties.emplace(name, std::move(value));
  else if (property->second == value)
    return;
  else
    property->second = std::move(value);
  _isRenderStateStale = true;
}

void Material::SetFloat(std::string_view name, float value) { SetProperty(name, value); }
void Material::SetColour(std::string_view name, Colour value) { SetProperty(name, ToVector(value)); }
void Material::SetVector(std::string_view name, const Vector4& value) { SetProperty(name, value); }
void Material::SetTexture(std::string_view name, TexturePtr value) { SetProperty(name, std::move(value)); }

float Material::GetFloat(std::string_view name) const { return ValueOr(Find(name), 0.0f); }
TexturePtr Material::GetTexture(std::string_view name) const { return ValueOr(Find(name), TexturePtr()); }

Colour Material::GetColour(std::string_view name) const {
  const Vector4 value = ValueOr(Find(name), Vector4(1));
  return {value.x, value.y, value.z, value.w};
}

Vector4 Material::ScaleAndOffsetOf(std::string_view texture) const {
  return ValueOr(Find(std::string(texture).append(SCALE_AND_OFFSET_SUFFIX)), DEFAULT_SCALE_AND_OFFSET);
}

// Scale and offset share one property, so the other half is read and written back. If nothing was
// set before, scale 2, 2 stores 2, 2, 0, 0.
void Material::SetTextureScale(std::string_view texture, const Vector2& scale) {
  SetVector(std::string(texture).append(SCALE_AND_OFFSET_SUFFIX), {scale, TextureOffset(texture)});
}

void Material::SetTextureOffset(std::string_view texture, const Vector2& offset) {
  SetVector(std::string(texture).append(SCALE_AND_OFFSET_SUFFIX), {TextureScale(texture), offset});
}

Vector2 Material::TextureScale(std::string_view texture) const { return Vector2(ScaleAndOffsetOf(texture)); }

Vector2 Material::TextureOffset(std::string_view texture) const {
  const Vector4 scaleAndOffset = ScaleAndOffsetOf(texture);
  return {scaleAndOffset.z, scaleAndOffset.w};
}

void Material::EnableKeyword(std::string keyword) {
  // The insertion fails for a keyword that is already enabled, and the cached state then stays
  // valid.
  if (_keywords.insert(std::move(keyword)).second) _isRenderStateStale = true;
}

// Asks the shader directly instead of CurrentRenderState(), so reading the queue does not cause a
// rebuild.
int Material::RenderQueue() const { return _queueOverride ? *_queueOverride : DescribeShader(_shaderName).Queue; }

void Material::SetRenderQueue(int queue) {
  // An empty override differs from any number. The first call therefore stores even the shader's
  // own queue, which then stays when the shader is replaced.
  if (_queueOverride == queue) return;
  _queueOverride = queue;
  _isRenderStateStale = true;
}

// The reference points to a member, so its content changes with the next rebuild. The new state is
// built in a local variable and the flag is cleared last: if a step throws, the old state stays
// and is still marked as stale.
const Material::RenderState& Material::CurrentRenderState() const {
  if (!_isRenderStateStale) return _renderState;
  const ShaderDescription& shader = DescribeShader(_shaderName);
  RenderState renderState;
  renderState.Shader = &shader;
  renderState.ProgramKey = HashOf(_shaderName);
  for (const std::string& keyword : _keywords) {
    // Keywords that the shader lacks stay out of the key too, so materials that differ only in
    // these have the same program key. The set is sorted, so the order in which keywords were
    // enabled does not matter.
    if (!shader.Keywords.contains(keyword)) continue;
    renderState.Keywords.push_back(keyword);
    renderState.ProgramKey = CombineHashes(renderState.ProgramKey, HashOf(keyword));
  }
  renderState.Queue = _queueOverride.value_or(shader.Queue);
  // Each step needs the one before: the queue decides about blending, and blending about depth.
  // Without settings in the shader, queue 3000 gives a blended material that writes no depth, and
  // queue 2000 an opaque one that does.
  renderState.IsBlended = shader.Blends.value_or(renderState.Queue > LAST_OPAQUE_QUEUE);
  renderState.WritesDepth =
      shader.WritesDepth.value_or(!renderState.IsBlended) && ValueOr(Find(DEPTH_WRITE_PROPERTY), 1.0f) != 0;
  const TexturePtr mainTexture = MainTexture();
  renderState.IsOpaqueAtFullOpacity =
      renderState.WritesDepth && !shader.OpacityProperty.empty() && (!mainTexture || mainTexture->IsOpaque());
  if (const ShaderValue* ownOpacity = Find(shader.OpacityProperty)) renderState.OwnOpacity = ValueOr(ownOpacity, 0.0f);
  renderState.CulledSide = shader.CulledSide;
  // Later names win: "CullingMode" replaces a value from "_Cull".
  for (const char* name : {"_Cull", "_CullMode", "CullingMode"})
    if (const ShaderValue* value = Find(name)) renderState.CulledSide = static_cast<int>(ValueOr(value, 0.0f));
  renderState.Tint = ValueOr(Find(MAIN_COLOUR_PROPERTY), Vector4(1));
  renderState.Key = CombineHashes(renderState.ProgramKey, static_cast<std::uint64_t>(renderState.Queue));
  // The name is hashed along with the value, so exchanging the values of two properties changes
  // the key. The main colour is left out because Tint carries it.
  for (const auto& [name, value] : _properties)
    if (name != MAIN_COLOUR_PROPERTY)
      renderState.Key = CombineHashes(CombineHashes(renderState.Key, HashOf(name)), HashOf(value));
  _renderState = std::move(renderState);
  _isRenderStateStale = false;
  return _renderState;
}

void SetGlobalShaderFloat(std::string_view name, float value) {
  GlobalShaderValues().insert_or_assign(std::string(name), value);
}
void SetGlobalShaderVector(std::string_view name, const Vector4& value) {
  GlobalShaderValues().insert_or_assign(std::string(name), value);
}
void SetGlobalShaderTexture(std::string_view name, TexturePtr value) {
  GlobalShaderValues().insert_or_assign(std::string(name), std::move(value));
}
float GetGlobalShaderFloat(std::string_view name) { return ValueOr(FindGlobalShaderValue(name), 0.0f); }
// The default is 0 in all components, unlike the 1 that GetColour() uses.
Vector4 GetGlobalShaderVector(std::string_view name) { return ValueOr(FindGlobalShaderValue(name), Vector4(0)); }

}  // namespace plom
