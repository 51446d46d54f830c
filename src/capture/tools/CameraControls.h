// Widgets over the camera image, for taking photos and videos.
#pragma once

#include "RecordTimerController.h"
#include "Screens.h"

namespace plom {

// Adds a container for the widgets of one step, such as taking a photo. It fills the screen, and is hidden at first.
SceneObject& AddCameraScreen(SceneObject& screen, std::string name);

// Adds a round white button near the lower edge. It has a disc inside, or a square if it stops a recording.
Button& AddRecordButton(SceneObject& screen, std::string name, Colour colour, bool isStopButton = false);

// Adds the time of the recording above the record button, with a circle that is full at the maximum length.
RecordTimerController& AddRecordTimer(SceneObject& screen);

}  // namespace plom
