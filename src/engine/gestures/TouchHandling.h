// Passes the touches of each frame to the gestures of the objects under them.
#pragma once

#include <vector>

#include "Event.h"
#include "Gesture.h"
#include "Pointers.h"

namespace plom {

// The engine calls this function once a frame, after routines and before OnFirstFrame. It reads CurrentPhone().Touches.
void HandleTouches();

// Deletes the last tap, so that the next tap is not ignored. Tests call this function when they replace the phone.
void ResetLastTap();

// Raised once at the end of each frame's touch handling.
Event<>& TouchFrameFinished();

std::vector<PointerEvent> PressedPointers();
inline int PressedPointerCount() { return static_cast<int>(PressedPointers().size()); }

// Returns the gestures of the objects that are pressed now, and of their ancestors.
std::vector<Ref<Gesture>> GesturesUnderPointers();
// Returns all other gestures that share a pointer with this gesture.
std::vector<Ref<Gesture>> GesturesSharingPointer(const Gesture& gesture);

}  // namespace plom
