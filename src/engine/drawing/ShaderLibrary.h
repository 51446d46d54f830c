// The shader files in resources/shaders. The first lines of each file describe how objects with this shader are drawn:
//
//   //@ queue 3000            position in the drawing order, see Material.h
//   //@ cull off              hidden sides of triangles: back (the default), front or off
//   //@ blend on              on or off; by default on if the queue is above 2500
//   //@ fade NAME             the property NAME is an opacity; at 1, objects without transparent colours are opaque
//   //@ depth-write off       by default on for shaders that do not blend
//   //@ depth-test off        by default on; if off, nearer objects do not hide the object
//   //@ cut on                tells rays that the shader hides objects on one side of the clip plane: see Rays.h
//   //@ around 16             draws only an outline, which consists of 16 shifted copies of the shape
//   //@ keyword NAME          materials can enable this keyword; other keywords have no effect
//   //@ default NAME 1        one number or four: the value if neither the material nor the globals set NAME
//   //@ include Placemark     inserts Placemark.glsl before the fragment part
//
// Then the parts "//@ vertex" and "//@ fragment" follow. Common.glsl is inserted before each of them.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "ShaderValue.h"

namespace plom {

struct ShaderDescription {
  int Queue = 2000;
  int CulledSide = 2;  // 0 none, 1 front, 2 back
  std::optional<bool> Blends;
  std::string OpacityProperty;
  std::optional<bool> WritesDepth;
  bool TestsDepth = true;
  bool UsesClipPlane = false;
  int OutlineCopies = 0;
  std::set<std::string, std::less<>> Keywords;
  ShaderValues Defaults;
  std::string VertexSource;
  std::string FragmentSource;
};

// Returns the description of a shader. Its file is read only once. If the file is missing or damaged, logs an error and
// returns the standard shader instead.
const ShaderDescription& DescribeShader(const std::string& name);

}  // namespace plom
