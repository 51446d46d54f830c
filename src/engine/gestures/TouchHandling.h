// Brings the fingers of each frame to the objects under them.
#pragma once

#include <vector>

#include "Event.h"
#include "Gesture.h"
#include "Pointers.h"

namespace plom {

// Called by the frame loop between routines and first-frame hooks; reads CurrentPhone().Touches.
void HandleTouches();

// For another phone: the last tap changes what the next one does.
void ForgetLastTap();

// Raised once at the end of each frame's touch handling.
Event<>& TouchFrameFinished();

std::vector<PointerEvent> PressedFingers();
inline int PressedFingerCount() { return static_cast<int>(PressedFingers().size()); }

// Recognisers on the objects that are pressed now, and on those above them.
std::vector<Ref<Gesture>> GesturesUnderFingers();
// The others that share a finger with this one.
std::vector<Ref<Gesture>> GesturesBeside(const Gesture& gesture);

}  // namespace plom
