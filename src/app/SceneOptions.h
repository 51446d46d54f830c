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

  // Returns whether the ground keeps a fixed distance from the phone: the height on the pole, or the user's height.
  FixedHeightState GetFixedHeightState() const;
  void ReleaseHeight();  // no fixed height while the scene is being loaded, until UpdateFixedHeightState()
  void UpdateFixedHeightState();

  void VisualizePlanes();

 private:
  std::vector<std::function<void(const ApplicationOptions&)>> _displayOptions;  // each function applies one option
  Ref<FixedHeightController> _fixedHeightController;
};

}  // namespace plom
