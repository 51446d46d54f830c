// Vertical bars that show the distance between a placemark and the ground above or below it.
#pragma once

#include "IDepthIndicator.h"
#include "SceneObject.h"

namespace plom {

// A bar with a cap at both ends. Bar and caps are wider at a greater distance from the camera, so that they stay
// visible. Hidden if the placemark is on the ground.
class MobileDepthIndicatorController : public Component, public IDepthIndicatorController {
 public:
  void UpdateHeight(float lowerBound, float upperBound, double altitude, float distance) override;
  std::optional<double> GetDepth() const override { return _depth; }

  void OnCreated() override;

 private:
  Ref<SceneObject> _lowerBound, _upperBound, _verticalBar;
  std::optional<double> _depth;
};

// A bar of constant width. The depth in metres and feet is beside it, if possible at a height that is on the screen.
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
