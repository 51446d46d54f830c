// The scene tree as JSON: for each object its path, whether it is active, its placement, its rectangle on the screen in
// pixels and its text.
#pragma once

#include <string>

namespace plom {

std::string DumpScene();

}  // namespace plom
