// Pictures of the screen, for photos and videos. A phone draws every frame. A desktop without a window draws only
// frames that are requested here.
#pragma once

#include <memory>

#include "Image.h"
#include "Routine.h"

namespace plom {

// Requests that every frame is drawn, until the returned token is destroyed.
std::shared_ptr<void> DrawEveryFrame();
bool IsDrawingRequested();

// Yields a picture of the complete screen, with all widgets, at the end of this frame. Without a graphics context, the
// picture is black.
RoutineOf<Image> TakeScreenshot();

}  // namespace plom
