// Applies the user's options to the scene: how it is displayed, and if its ground stays at a fixed distance below the
// phone. Also shows the planes that tracking has found.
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

  // Returns which distance the ground keeps below the phone: the pole's height, the user's height, or None if the
  // distance may change.
  FixedHeightState GetFixedHeightState() const;
  void DisableFixedHeight();  // until UpdateFixedHeightState(); used while the scene is being loaded
  void UpdateFixedHeightState();

  void VisualizePlanes();  // shows the planes, or hides them if they are visible

 private:
  // Each function applies one of the options to the scene.
  std::vector<std::function<void(const ApplicationOptions&)>> _displayOptionSetters;
  Ref<FixedHeightController> _fixedHeightController;
};

}  // namespace plom
