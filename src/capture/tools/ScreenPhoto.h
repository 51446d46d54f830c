// Photos of the screen.
#pragma once

#include "Image.h"
#include "Routine.h"

namespace plom {

// Yields a picture of the complete screen at the end of this frame. Messages are hidden, except permanent warnings: the
// office must also know that the scene may be in the wrong place.
RoutineOf<Image> CaptureScreenshot();

}  // namespace plom
