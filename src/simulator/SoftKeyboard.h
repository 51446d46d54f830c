// Shows what the soft keyboard covers. The text comes from the desktop's own keyboard or from a script.
#pragma once

#include <memory>

#include "SimulatedScreen.h"

namespace plom {

// Into the scene of the running engine, above everything.
void BuildSoftKeyboard(std::shared_ptr<SimulatedScreen> screen);

}  // namespace plom
