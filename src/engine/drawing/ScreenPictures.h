// Pictures of what the user sees, for photos and films. A phone draws every frame; a desktop without a window draws
// only those that are asked for here.
#pragma once

#include <memory>

#include "Image.h"
#include "Routine.h"

namespace plom {

// Every frame is drawn while the token lives.
std::shared_ptr<void> DrawEveryFrame();
bool IsDrawingRequested();

// The whole screen at the end of this frame, widgets included. Where nothing can be drawn it is plain black.
RoutineOf<Image> TakeScreenshot();

}  // namespace plom
