// What lies over the camera's picture while photos and films are taken.
#pragma once

#include "RecordTimerController.h"
#include "Screens.h"

namespace plom {

// Takes the whole screen for the controls of one step; hidden at first.
SceneObject& AddCameraScreen(SceneObject& screen, std::string name);

// In the middle above the lower edge: a white ring round a disc, or round a square that ends a recording.
Button& AddRecordButton(SceneObject& screen, std::string name, Colour colour, bool ends = false);

// Above that button: the time, and a circle that closes.
RecordTimerController& AddRecordTimer(SceneObject& screen);

}  // namespace plom
