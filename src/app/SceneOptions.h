// Hands the user's options to the scene: how it is shown, and what keeps its height. Shows the planes that tracking has
// found.
#pragma once

#include <functional>
#include <vector>

#include "ApplicationOptions.h"
#include "FixedHeightController.h"
#include "MainScenePart.h"

namespace plom {

class SceneOptions : public MainScenePart {
 public:
  void OnCreated() override;
  void OnFirstFrame() override;

  // Before a load; what is built then looks so from the start.
  void ApplyDisplayOptions();

  // Whether the ground is to keep its distance to the phone, and to which height.
  FixedHeightState GetFixedHeightState() const;
  void ReleaseHeight();  // while the scene loads
  void UpdateFixedHeightState();

  void VisualizePlanes();

 private:
  std::vector<std::function<void(const ApplicationOptions&)>> _display;  // hands one option each to the scene
  Ref<FixedHeightController> _fixedHeight;
};

}  // namespace plom
