// Pictures of the screen, for photos and videos. A phone draws every frame. A simulator without a visible window may
// skip frames that are not requested by these functions.
#pragma once

#include <memory>

#include "Image.h"
#include "Routine.h"

namespace plom {

// Requests that every frame is drawn, until the returned token is destroyed.
std::shared_ptr<void> RequestDrawing();
bool IsDrawingRequested();

// Waits for the end of this frame. The routine's result is a picture of the complete screen, with all widgets. Without
// a graphics context, the picture is black.
RoutineOf<Image> TakeScreenshot();

}  // namespace plom
