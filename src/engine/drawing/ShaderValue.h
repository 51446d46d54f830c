// Named values for shaders.
#pragma once

#include <map>
#include <string>
#include <variant>

#include "Placement.h"
#include "Texture.h"

namespace plom {

using ShaderValue = std::variant<float, Vector4, Matrix4, TexturePtr>;
using ShaderValues = std::map<std::string, ShaderValue, std::less<>>;

// Returns null if there is no value with this name.
inline const ShaderValue* FindValue(const ShaderValues& values, std::string_view name) {
  const auto found = values.find(name);
  return found == values.end() ? nullptr : &found->second;
}

}  // namespace plom
