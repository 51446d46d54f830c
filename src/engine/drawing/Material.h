// A shader with named properties and keywords. Unknown names are harmless; swapping the shader keeps them.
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

// Order of drawing: by rising queue; blended things of one queue from far to near.
inline constexpr int QUEUE_BACKGROUND = 1000;
inline constexpr int QUEUE_GEOMETRY = 2000;
inline constexpr int QUEUE_ALPHA_TEST = 2450;
inline constexpr int QUEUE_TRANSPARENT = 3000;  // whatever lies above 2500 is blended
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
  void SetTexture(std::string_view name, TexturePtr value);
  float GetFloat(std::string_view name) const;    // 0 when never set
  Colour GetColour(std::string_view name) const;  // white when never set
  TexturePtr GetTexture(std::string_view name) const;
  bool HasProperty(std::string_view name) const { return Find(name) != nullptr; }
  const ShaderValue* Find(std::string_view name) const { return FindValue(_properties, name); }  // or none

  // How a texture lies on the surface: places × scale + offset. Shaders read both as NAME + "Fit".
  void SetTextureScale(std::string_view texture, const Vector2& scale);
  void SetTextureOffset(std::string_view texture, const Vector2& offset);
  Vector2 TextureScale(std::string_view texture) const;   // 1, 1 when never set
  Vector2 TextureOffset(std::string_view texture) const;  // 0, 0 when never set

  // Short for the properties every shader has: "_Color" and "_MainTex".
  Colour MainColour() const { return GetColour("_Color"); }
  void SetMainColour(Colour colour) { SetColour("_Color", colour); }
  TexturePtr MainTexture() const { return GetTexture("_MainTex"); }
  void SetMainTexture(TexturePtr texture) { SetTexture("_MainTex", std::move(texture)); }

  void EnableKeyword(std::string keyword);
  bool IsKeywordEnabled(std::string_view keyword) const { return _keywords.contains(keyword); }

  // The shader's own queue until one is set.
  int RenderQueue() const;
  void SetRenderQueue(int queue);

  // What drawing asks in each frame, worked out once after a change.
  struct Look {
    const ShaderDescription* Shader = nullptr;
    std::vector<std::string> Keywords;  // those the shader knows
    std::uint64_t ProgramKey = 0;       // of shader and keywords
    std::uint64_t Key = 0;              // equal for materials that differ at most in their main colour
    int Queue = 0;
    int Cull = 0;  // 0 off, 1 front, 2 back
    bool IsBlended = false;
    bool WritesDepth = false;      // never if the property "_DepthWrite" is 0
    bool MayBeOpaque = false;      // blended only where something is below 1: see ShaderLibrary.h
    std::optional<float> OwnFade;  // none: the global value counts
    Vector4 Tint{1};
  };
  const Look& CurrentLook() const;

 private:
  void Set(std::string_view name, ShaderValue value);
  Vector4 FitOf(std::string_view texture) const;

  std::string _shader;
  ShaderValues _properties;
  std::set<std::string, std::less<>> _keywords;
  std::optional<int> _queue;
  mutable Look _look;
  mutable bool _isLookStale = true;
};

using MaterialPtr = std::shared_ptr<Material>;

// Values that every material sees which does not set the same name itself.
void SetGlobalFloat(std::string_view name, float value);
void SetGlobalVector(std::string_view name, const Vector4& value);
void SetGlobalTexture(std::string_view name, TexturePtr value);
const ShaderValue* FindGlobal(std::string_view name);  // or none
float GetGlobalFloat(std::string_view name);
Vector4 GetGlobalVector(std::string_view name);

}  // namespace plom
