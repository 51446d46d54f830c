// Touch gestures on scene objects: presses, taps, long presses, flicks and drags. A press goes to the topmost object
// under the pointer, and to its ancestors.
#pragma once

#include "Gesture.h"
#include "PointerTracker.h"
#include "Pointers.h"
#include "Recognisers.h"
#include "TouchHandling.h"
