// The bar that stands between a placemark and the ground above or below it.
#pragma once

#include "IDepthIndicator.h"
#include "SceneObject.h"

namespace plom {

// Caps at both ends; the bar is as thick, and the upper cap as wide, as the eye needs at that distance. Hidden for what
// lies on the ground.
class MobileDepthIndicatorController : public Component, public IDepthIndicatorController {
 public:
  void UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) override;
  std::optional<double> GetDepth() const override { return _depth; }

  void OnCreated() override;

 private:
  Ref<SceneObject> _lowerBound, _upperBound, _verticalBar;
  std::optional<double> _depth;
};

// Of constant width, with the depth written beside it in metres and feet, where the screen has room.
class DepthIndicatorController : public Component, public IDepthIndicatorController {
 public:
  void UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) override;
  std::optional<double> GetDepth() const override { return _depth; }

  void OnCreated() override;

 private:
  Ref<SceneObject> _lowerBound, _upperBound, _verticalBar, _text;
  std::optional<double> _depth;
};

}  // namespace plom
