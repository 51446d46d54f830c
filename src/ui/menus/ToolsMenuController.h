// The tools for work in the field, in a grid over the scene.
#pragma once

#include "Button.h"

namespace plom {

class ToolsMenuController : public Component {
 public:
  Event<> DataCollectionRequested, TagsRequested, RealityCaptureRequested, ReportsRequested, PitViewRequested,
      MeasureRequested, CloseMenuRequested;

  Ref<SceneObject> DataCollectionButton, RealityCaptureButton;

  // Offers what the active company may do.
  void Initialize(bool isMeshingSupported);
};

void BuildToolsMenu(SceneObject& root);

}  // namespace plom
