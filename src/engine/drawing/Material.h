// A shader, the values of its properties, and the enabled keywords. Values that the shader does not use have no effect.
// All values stay when the shader is replaced.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "Colour.h"
#include "Placement.h"
#include "ShaderValue.h"
#include "Texture.h"

namespace plom {

struct ShaderDescription;

// Objects are drawn in ascending order of their queue. Blended objects of one queue are drawn from far to near.
inline constexpr int QUEUE_BACKGROUND = 1000;
inline constexpr int QUEUE_GEOMETRY = 2000;
inline constexpr int QUEUE_ALPHA_TEST = 2450;
inline constexpr int QUEUE_TRANSPARENT = 3000;  // above 2500, materials are blended by default
inline constexpr int QUEUE_OVERLAY = 4000;

class Material {
 public:
  // The shader's name: "Standard" for resources/shaders/Standard.glsl, "Custom/X" for Custom-X.glsl.
  explicit Material(std::string shader = "Standard");

  const std::string& Shader() const { return _shaderName; }
  void SetShader(std::string shader);

  void SetFloat(std::string_view name, float value);
  void SetColour(std::string_view name, Colour value);
  void SetVector(std::string_view name, const Vector4& value);
  void SetTexture(std::string_view name, TexturePtr value);
  float GetFloat(std::string_view name) const;    // 0 if not set
  Colour GetColour(std::string_view name) const;  // white if not set
  TexturePtr GetTexture(std::string_view name) const;
  bool HasProperty(std::string_view name) const { return Find(name) != nullptr; }
  const ShaderValue* Find(std::string_view name) const { return FindValue(_properties, name); }  // null if not set

  // Shaders multiply texture coordinates by the scale, then add the offset. One property stores scale and offset:
  // "_MainTexFit" for the texture "_MainTex".
  void SetTextureScale(std::string_view texture, const Vector2& scale);
  void SetTextureOffset(std::string_view texture, const Vector2& offset);
  Vector2 TextureScale(std::string_view texture) const;   // 1, 1 if not set
  Vector2 TextureOffset(std::string_view texture) const;  // 0, 0 if not set

  // Shortcuts for the properties "_Color" and "_MainTex".
  Colour MainColour() const { return GetColour("_Color"); }
  void SetMainColour(Colour colour) { SetColour("_Color", colour); }
  TexturePtr MainTexture() const { return GetTexture("_MainTex"); }
  void SetMainTexture(TexturePtr texture) { SetTexture("_MainTex", std::move(texture)); }

  void EnableKeyword(std::string keyword);
  bool IsKeywordEnabled(std::string_view keyword) const { return _keywords.contains(keyword); }

  // Returns the queue that was set by SetRenderQueue(), or else the shader's own queue.
  int RenderQueue() const;
  void SetRenderQueue(int queue);

  // The material's values as drawing needs them. They are cached until the material changes.
  struct RenderState {
    const ShaderDescription* Shader = nullptr;
    std::vector<std::string> Keywords;  // only those that the shader has
    std::uint64_t ProgramKey = 0;       // a hash of shader and keywords
    std::uint64_t Key = 0;              // equal for materials that differ at most in their main colour
    int Queue = 0;
    int CulledSide = 0;  // 0 none, 1 front, 2 back
    bool IsBlended = false;
    bool WritesDepth = false;            // as in the shader, but never if the property "_DepthWrite" is 0
    bool IsOpaqueAtFullOpacity = false;  // see "fade" in ShaderLibrary.h
    std::optional<float> OwnOpacity;     // empty: the global opacity is used
    Vector4 Tint{1};
  };
  const RenderState& CurrentRenderState() const;

 private:
  void SetProperty(std::string_view name, ShaderValue value);
  Vector4 ScaleAndOffsetOf(std::string_view texture) const;

  std::string _shaderName;
  ShaderValues _properties;
  std::set<std::string, std::less<>> _keywords;
  std::optional<int> _queueOverride;
  mutable RenderState _renderState;
  mutable bool _isRenderStateStale = true;
};

using MaterialPtr = std::shared_ptr<Material>;

// Global values, for all materials that do not set the same property themselves.
void SetGlobalShaderFloat(std::string_view name, float value);
void SetGlobalShaderVector(std::string_view name, const Vector4& value);
void SetGlobalShaderTexture(std::string_view name, TexturePtr value);
const ShaderValue* FindGlobalShaderValue(std::string_view name);  // null if not set
float GetGlobalShaderFloat(std::string_view name);
Vector4 GetGlobalShaderVector(std::string_view name);

}  // namespace plom
