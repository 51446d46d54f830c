// Photos of what the user sees.
#pragma once

#include "Image.h"
#include "Routine.h"

namespace plom {

// The whole screen at the end of this frame. Of the messages only lasting warnings: whoever looks at the photo has to
// know, too, that the scene may stand elsewhere. The others tell its user something.
RoutineOf<Image> CaptureScreenshot();

}  // namespace plom
