// How deep below the ground a placemark or a tag lies, shown while the eye rests on it.
#pragma once

#include <optional>

#include "Component.h"

namespace plom {

// On what can tell its depth.
class IIndicatorController {
 public:
  virtual ~IIndicatorController() = default;
  virtual std::optional<double> GetDepth() const = 0;  // metres; none while nothing is shown
};

// On the drawn bar between the object and the ground.
class IDepthIndicatorController {
 public:
  virtual ~IDepthIndicatorController() = default;
  // Two heights in the scene, the depth to tell, and how far away the camera is. Metres.
  virtual void UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) = 0;
  virtual std::optional<double> GetDepth() const = 0;
};

// Where on an object its bar begins.
class DepthMarker : public Component {};

}  // namespace plom
