// The steps of a calibration that its screen distinguishes.
#pragma once

#include "Describe.h"

namespace plom {

enum class CalibrationState { Position, Direction, Walk };
PLOM_DESCRIBE_ENUM(CalibrationState, Position, Direction, Walk)

}  // namespace plom
