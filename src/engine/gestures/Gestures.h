// Fingers on objects: who is pressed, tapped, held, flicked, moved. A press goes to the topmost hit and its ancestors.
#pragma once

#include "Gesture.h"
#include "PointerTracker.h"
#include "Pointers.h"
#include "Recognisers.h"
#include "TouchHandling.h"
