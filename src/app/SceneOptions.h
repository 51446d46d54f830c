// Applies the user's options to the scene: how it is displayed, and if it has a fixed height. Also shows the planes
// that tracking has found.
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

  // Call it before the scene is loaded, so that new objects have the right look from the start.
  void ApplyDisplayOptions();

  // Returns if the ground has a fixed distance below the phone, and which one: the pole's height or the user's height.
  FixedHeightState GetFixedHeightState() const;
  void DisableFixedHeight();  // until UpdateFixedHeightState(); used while the scene is being loaded
  void UpdateFixedHeightState();

  void VisualizePlanes();

 private:
  // Each function applies one of the options to the scene.
  std::vector<std::function<void(const ApplicationOptions&)>> _displayOptionSetters;
  Ref<FixedHeightController> _fixedHeightController;
};

}  // namespace plom
