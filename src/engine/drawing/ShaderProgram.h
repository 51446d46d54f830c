// A compiled shader with one choice of keywords.
#pragma once

#include <string>
#include <vector>

#include "Material.h"
#include "ShaderLibrary.h"

namespace plom {

class ShaderProgram {
 public:
  // What does not compile is an std::runtime_error with the compiler's own words.
  ShaderProgram(const ShaderDescription& shader, const std::vector<std::string>& keywords);
  ~ShaderProgram();
  ShaderProgram(const ShaderProgram&) = delete;
  ShaderProgram& operator=(const ShaderProgram&) = delete;

  // Each value comes from the material, else the camera, else the globals, else the shader's defaults. A picture stands
  // in for the main texture.
  void Use(const Material& material, const ShaderValues& ofCamera, const Texture* picture) const;

 private:
  struct Uniform {
    std::string Name;
    int Location;
    unsigned Type;
    int Count;
    int TextureUnit;
    std::optional<ShaderValue> Default;
  };
  void FindUniforms(const ShaderDescription& shader);
  static void Set(const Uniform& uniform, const ShaderValue* value);
  static void SetTexture(const Uniform& uniform, const Texture* texture);

  unsigned _id;
  std::vector<Uniform> _uniforms;
};

}  // namespace plom
