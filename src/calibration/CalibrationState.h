// The steps of a calibration as its screen shows them.
#pragma once

#include "Describe.h"

namespace plom {

enum class CalibrationState { Position, Direction, Walk };
PLOM_DESCRIBE_ENUM(CalibrationState, Position, Direction, Walk)

}  // namespace plom
