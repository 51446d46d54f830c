// The steps of the calibration. The screen looks different in each of them.
#pragma once

#include "Describe.h"

namespace plom {

enum class CalibrationState { Position, Direction, Walk };
PLOM_DESCRIBE_ENUM(CalibrationState, Position, Direction, Walk)

}  // namespace plom
