#include "Material.h"

#include "ShaderLibrary.h"

namespace plom {
namespace {

using Properties = std::map<std::string, ShaderValue, std::less<>>;

Properties& Globals() {
  static Properties globals;
  return globals;
}

template <class T>
T ValueOr(const Properties& properties, std::string_view name, T otherwise) {
  const auto found = properties.find(name);
  const T* value = found == properties.end() ? nullptr : std::get_if<T>(&found->second);
  return value ? *value : otherwise;
}

Vector4 ToVector(Colour colour) { return {colour.R, colour.G, colour.B, colour.A}; }

}  // namespace

const ShaderValue* FindGlobal(std::string_view name) {
  const auto found = Globals().find(name);
  return found == Globals().end() ? nullptr : &found->second;
}

Material::Material(std::string shader) : _shader(std::move(shader)) {}

void Material::SetShader(std::string shader) {
  _shader = std::move(shader);
  ++_version;
}

void Material::Set(std::string_view name, ShaderValue value) {
  const auto found = _properties.find(name);
  if (found == _properties.end())
    _properties.emplace(name, std::move(value));
  else if (found->second == value)
    return;
  else
    found->second = std::move(value);
  ++_version;
}

void Material::SetFloat(std::string_view name, float value) { Set(name, value); }
void Material::SetColour(std::string_view name, Colour value) { Set(name, ToVector(value)); }
void Material::SetVector(std::string_view name, const Vector4& value) { Set(name, value); }
void Material::SetMatrix(std::string_view name, const Matrix4& value) { Set(name, value); }
void Material::SetTexture(std::string_view name, TexturePtr value) { Set(name, std::move(value)); }
void Material::SetVectors(std::string_view name, std::vector<Vector4> value) { Set(name, std::move(value)); }

float Material::GetFloat(std::string_view name) const { return ValueOr(_properties, name, 0.0f); }
Vector4 Material::GetVector(std::string_view name) const { return ValueOr(_properties, name, Vector4(0)); }
TexturePtr Material::GetTexture(std::string_view name) const { return ValueOr(_properties, name, TexturePtr()); }
bool Material::HasProperty(std::string_view name) const { return _properties.contains(name); }

Colour Material::GetColour(std::string_view name) const {
  const Vector4 value = ValueOr(_properties, name, Vector4(1));
  return {value.x, value.y, value.z, value.w};
}

void Material::EnableKeyword(std::string keyword) {
  if (_keywords.insert(std::move(keyword)).second) ++_version;
}

void Material::DisableKeyword(std::string_view keyword) {
  const auto found = _keywords.find(keyword);
  if (found == _keywords.end()) return;
  _keywords.erase(found);
  ++_version;
}

bool Material::IsKeywordEnabled(std::string_view keyword) const { return _keywords.contains(keyword); }

int Material::RenderQueue() const { return _queue ? *_queue : DescribeShader(_shader).Queue; }

void Material::SetRenderQueue(int queue) {
  _queue = queue;
  ++_version;
}

void SetGlobalFloat(std::string_view name, float value) { Globals().insert_or_assign(std::string(name), value); }
void SetGlobalVector(std::string_view name, const Vector4& value) { Globals().insert_or_assign(std::string(name), value); }
void SetGlobalColour(std::string_view name, Colour value) { SetGlobalVector(name, ToVector(value)); }
void SetGlobalTexture(std::string_view name, TexturePtr value) { Globals().insert_or_assign(std::string(name), std::move(value)); }
void SetGlobalMatrix(std::string_view name, const Matrix4& value) { Globals().insert_or_assign(std::string(name), value); }
float GetGlobalFloat(std::string_view name) { return ValueOr(Globals(), name, 0.0f); }
Vector4 GetGlobalVector(std::string_view name) { return ValueOr(Globals(), name, Vector4(0)); }

}  // namespace plom
