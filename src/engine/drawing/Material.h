// A shader with named properties and keywords. Unknown names are harmless; swapping the shader keeps them.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "Colour.h"
#include "Placement.h"
#include "Texture.h"

namespace plom {

using ShaderValue = std::variant<float, Vector4, Matrix4, TexturePtr, std::vector<Vector4>>;

// Order of drawing: opaque things first, then by rising queue, blended ones from far to near.
inline constexpr int QUEUE_BACKGROUND = 1000;
inline constexpr int QUEUE_GEOMETRY = 2000;
inline constexpr int QUEUE_ALPHA_TEST = 2450;
inline constexpr int QUEUE_TRANSPARENT = 3000;
inline constexpr int QUEUE_OVERLAY = 4000;

class Material {
 public:
  // The name of a file in resources/shaders, such as "Standard" or "Custom/TransparentSetting".
  explicit Material(std::string shader = "Standard");

  const std::string& Shader() const { return _shader; }
  void SetShader(std::string shader);

  void SetFloat(std::string_view name, float value);
  void SetColour(std::string_view name, Colour value);
  void SetVector(std::string_view name, const Vector4& value);
  void SetMatrix(std::string_view name, const Matrix4& value);
  void SetTexture(std::string_view name, TexturePtr value);
  void SetVectors(std::string_view name, std::vector<Vector4> value);
  float GetFloat(std::string_view name) const;  // 0 when never set
  Colour GetColour(std::string_view name) const;  // white when never set
  Vector4 GetVector(std::string_view name) const;
  TexturePtr GetTexture(std::string_view name) const;
  bool HasProperty(std::string_view name) const;

  // Short for the properties every shader has: "_Color" and "_MainTex".
  Colour MainColour() const { return GetColour("_Color"); }
  void SetMainColour(Colour colour) { SetColour("_Color", colour); }
  TexturePtr MainTexture() const { return GetTexture("_MainTex"); }
  void SetMainTexture(TexturePtr texture) { SetTexture("_MainTex", std::move(texture)); }

  void EnableKeyword(std::string keyword);
  void DisableKeyword(std::string_view keyword);
  bool IsKeywordEnabled(std::string_view keyword) const;

  // The shader's own queue until one is set.
  int RenderQueue() const;
  void SetRenderQueue(int queue);

 private:
  friend class GraphicsDevice;
  void Set(std::string_view name, ShaderValue value);

  std::string _shader;
  std::map<std::string, ShaderValue, std::less<>> _properties;
  std::set<std::string, std::less<>> _keywords;
  std::optional<int> _queue;
  std::uint32_t _version = 1;
  // What two materials must share to be drawn in one call: everything but the colour.
  mutable std::uint32_t _keyVersion = 0;
  mutable std::size_t _key = 0;
};

using MaterialPtr = std::shared_ptr<Material>;

// Values that every material sees which does not set the same name itself.
void SetGlobalFloat(std::string_view name, float value);
void SetGlobalVector(std::string_view name, const Vector4& value);
void SetGlobalColour(std::string_view name, Colour value);
void SetGlobalTexture(std::string_view name, TexturePtr value);
void SetGlobalMatrix(std::string_view name, const Matrix4& value);
const ShaderValue* FindGlobal(std::string_view name);  // or none
float GetGlobalFloat(std::string_view name);
Vector4 GetGlobalVector(std::string_view name);

}  // namespace plom
