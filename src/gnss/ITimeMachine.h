// Returns where the camera was some seconds ago.
#pragma once

#include <optional>

#include "DateTime.h"
#include "Placement.h"

namespace plom {

struct PositionAndRotationValue {
  Vector3 Position{0};  // from TrackingWatch::PositionWithoutJumps(); the camera's own position may differ
  Vector3 Rotation{0};  // Euler angles in degrees; between two samples, they may be outside of [0, 360)
  float Heading = 0;    // degrees, from HeadingOf(); may differ from Rotation.y
};

// All times are network times, see INtpProvider.
class ITimeMachine {
 public:
  virtual ~ITimeMachine() = default;
  // Returns the camera's pose at this time. Empty if the time is before the oldest sample, or in the future.
  virtual std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const = 0;
};

}  // namespace plom
