// Interfaces of the components that show the depth of a placemark or tag while the user aims at it.
#pragma once

#include <optional>

#include "Component.h"

namespace plom {

// Implemented by a component of the placemark or tag.
class IIndicatorController {
 public:
  virtual ~IIndicatorController() = default;
  // Metres above the ground, so negative for underground objects; nullopt while no depth is shown.
  virtual std::optional<double> GetDepth() const = 0;
};

// Implemented by a component of the bar that is drawn between the object and the ground.
class IDepthIndicatorController {
 public:
  virtual ~IDepthIndicatorController() = default;
  // Sets the heights of the bar's ends in the scene, the object's height above the ground, and its distance from the
  // camera. All are in metres.
  virtual void UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) = 0;
  virtual std::optional<double> GetDepth() const = 0;
};

// Marks the point of an object where its depth bar starts.
class DepthMarker : public Component {};

}  // namespace plom
