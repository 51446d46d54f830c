// A panel that covers the same part of the screen as a phone's soft keyboard. The text comes from the computer's
// keyboard or from a script.
#pragma once

#include <memory>

#include "SimulatedScreen.h"

namespace plom {

// Adds the keyboard to the current scene, in front of everything.
void BuildSoftKeyboard(std::shared_ptr<SimulatedScreen> screen);

}  // namespace plom
