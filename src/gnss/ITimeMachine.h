// Where the camera was a moment ago.
#pragma once

#include <optional>

#include "DateTime.h"
#include "Placement.h"

namespace plom {

struct PositionAndRotationValue {
  Vector3 Position{0};  // as TrackingWatch::PositionWithoutJumps tells it: never compare it with the camera's own
  Vector3 Rotation{0};  // Euler degrees, each in [0, 360)
  float Heading = 0;    // degrees in the world, clockwise; not the rotation's yaw
};

// Times are network times.
class ITimeMachine {
 public:
  virtual ~ITimeMachine() = default;
  // None before the oldest sample, and in the future.
  virtual std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const = 0;
};

}  // namespace plom
