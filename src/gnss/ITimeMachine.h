// Returns where the camera was some seconds ago.
#pragma once

#include <optional>

#include "DateTime.h"
#include "Placement.h"

namespace plom {

struct PositionAndRotationValue {
  Vector3 Position{0};  // TrackingWatch::PositionWithoutJumps(): don't compare it with the camera's position
  Vector3 Rotation{0};  // Euler degrees, each in [0, 360)
  float Heading = 0;    // degrees in the world, clockwise; not the rotation's yaw
};

// Times are network times.
class ITimeMachine {
 public:
  virtual ~ITimeMachine() = default;
  // Returns the camera's pose at this time. Empty if it is before the oldest sample, or in the future.
  virtual std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const = 0;
};

}  // namespace plom
