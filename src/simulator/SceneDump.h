// Returns the objects of the scene as JSON: path, active, position and rotation, rectangle on the screen in pixels, and
// text.
#pragma once

#include <string>

namespace plom {

std::string DumpScene();

}  // namespace plom
