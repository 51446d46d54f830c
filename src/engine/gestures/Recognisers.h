// Includes all gesture recognisers.
#pragma once

#include "FlickGesture.h"
#include "LongPressGesture.h"
#include "PointerGesture.h"
#include "TapGesture.h"
#include "TransformGesture.h"
