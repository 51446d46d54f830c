// A shader, compiled for one combination of keywords.
#pragma once

#include <string>
#include <vector>

#include "Material.h"
#include "ShaderLibrary.h"

namespace plom {

class ShaderProgram {
 public:
  // Throws std::runtime_error with the compiler's message if the shader does not compile.
  ShaderProgram(const ShaderDescription& shader, const std::vector<std::string>& keywords);
  ~ShaderProgram();
  ShaderProgram(const ShaderProgram&) = delete;
  ShaderProgram& operator=(const ShaderProgram&) = delete;

  // Activates the program and sets its uniforms. Each value comes from the material, else from the camera, else from
  // the globals, else from the shader's defaults. `mainTexture` replaces the material's main texture, unless null.
  void Use(const Material& material, const ShaderValues& cameraValues, const Texture* mainTexture) const;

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
  static void SetUniform(const Uniform& uniform, const ShaderValue* value);
  static void SetTexture(const Uniform& uniform, const Texture* texture);

  unsigned _id;
  std::vector<Uniform> _uniforms;
};

}  // namespace plom
