// Photos of what the user sees.
#pragma once

#include "Image.h"
#include "Routine.h"

namespace plom {

// The whole screen at the end of this frame, but for the toasts: they tell the user something, not those who will look
// at the photo.
RoutineOf<Image> PhotographScreen();

}  // namespace plom
