// What lies over the camera's picture while photos and films are taken.
#pragma once

#include "RecordTimerController.h"
#include "Screens.h"

namespace plom {

// In the middle above the lower edge: a white ring round a disc, or round a square that ends a recording.
Button& AddRecordButton(SceneObject& screen, std::string name, Colour colour, bool ends = false);

// Above that button: the time, and a circle that closes.
RecordTimerController& AddRecordTimer(SceneObject& screen);

}  // namespace plom
