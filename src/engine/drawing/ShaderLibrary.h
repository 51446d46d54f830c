// The shader files in resources/shaders. The first lines of each file describe how it is drawn:
//
//   //@ queue 3000            position in the drawing order, see Material.h
//   //@ cull off              hidden sides of triangles: back (the default), front or off
//   //@ blend on              on or off; by default on if the queue is above 2500
//   //@ fade NAME             blended only where the property NAME or an alpha value is below 1
//   //@ depth-write off       by default on for shaders that do not blend
//   //@ depth-test off
//   //@ cut on                hides one side of the clip plane, also from rays: see Rays.h
//   //@ around 16             an outline: the shape is drawn 16 times round itself, but not over itself
//   //@ keyword NAME          compiled with and without NAME; other keywords of a material are ignored
//   //@ default NAME 1        one number or four: used if neither the material nor the globals have NAME
//   //@ include Placemark     inserts Placemark.glsl before the fragment part
//
// Then the parts "//@ vertex" and "//@ fragment" follow. Common.glsl is inserted before both.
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
  bool UsesClipPlane = false;
  int OutlineCopies = 0;
  std::set<std::string, std::less<>> Keywords;
  ShaderValues Defaults;
  std::string Vertex;
  std::string Fragment;
};

// Reads each file once. If a file is missing or damaged, logs an error and returns the standard shader instead.
const ShaderDescription& DescribeShader(const std::string& name);

}  // namespace plom
