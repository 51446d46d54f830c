// Where the camera was a moment ago, and what that means for a place measured then.
#pragma once

#include <optional>

#include "DateTime.h"
#include "GeoCoordinate.h"
#include "Placement.h"

namespace plom {

struct PositionAndRotationValue {
  Vector3 Position{0};  // world
  Vector3 Rotation{0};  // Euler degrees, each in [0, 360)
  float Heading = 0;    // degrees in the world, clockwise; not the rotation's yaw
};

// Times are network times.
class ITimeMachine {
 public:
  virtual ~ITimeMachine() = default;
  // Moves a place by what the camera has moved since that time; unchanged when that is not known.
  virtual GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                               const Vector3& cameraPosition) const = 0;
  // None before the oldest sample, and in the future.
  virtual std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const = 0;
};

}  // namespace plom
