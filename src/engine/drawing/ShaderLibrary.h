// The shader files in resources/shaders. Each begins with lines that say how it is drawn:
//
//   //@ queue 3000        its place in the order of drawing
//   //@ cull off          back (the default), front, off
//   //@ blend on          on, off; else whatever has a queue above 2500 is blended
//   //@ depth-write off   else only what is not blended writes depth
//   //@ depth-test off
//
// then follow the parts "//@ vertex" and "//@ fragment". Common.glsl stands before both.
#pragma once

#include <optional>
#include <string>

namespace plom {

struct ShaderDescription {
  int Queue = 2000;
  int Cull = 2;  // 0 off, 1 front, 2 back
  std::optional<bool> Blend;
  std::optional<bool> WritesDepth;
  bool TestsDepth = true;
  std::string Vertex;
  std::string Fragment;
};

// Read once. A missing file is logged, and the standard shader takes its place.
const ShaderDescription& DescribeShader(const std::string& name);
const std::string& CommonShaderText();

}  // namespace plom
