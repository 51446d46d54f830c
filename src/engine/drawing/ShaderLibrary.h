// The shader files in resources/shaders. Each begins with lines that say how it is drawn:
//
//   //@ queue 3000            its place in the order of drawing
//   //@ cull off              back (the default), front, off
//   //@ blend on              on, off; else whatever has a queue above 2500 is blended
//   //@ fade NAME             blended, but only while NAME or the thing's own colours are below 1
//   //@ depth-write off       else only what is not blended writes depth
//   //@ depth-test off
//   //@ cut on               what a slider cuts away is not drawn; rays pass through it, too: see Rays.h
//   //@ around 16             drawn that many times around the shape, and not where the shape itself is
//   //@ keyword NAME          compiled with and without it; a material's other keywords are passed by
//   //@ default NAME 1        one number or four: the value where neither material nor globals have one
//   //@ include Placemark     Placemark.glsl stands before the fragment part
//
// then follow the parts "//@ vertex" and "//@ fragment". Common.glsl stands before both.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "ShaderValue.h"

namespace plom {

struct ShaderDescription {
  int Queue = 2000;
  int Cull = 2;  // 0 off, 1 front, 2 back
  std::optional<bool> Blend;
  std::string Fade;
  std::optional<bool> WritesDepth;
  bool TestsDepth = true;
  bool IsCut = false;
  int OutlineCopies = 0;
  std::set<std::string, std::less<>> Keywords;
  ShaderValues Defaults;
  std::string Vertex;
  std::string Fragment;
};

// Read once. A missing or damaged file is logged, and the standard shader takes its place.
const ShaderDescription& DescribeShader(const std::string& name);

}  // namespace plom
