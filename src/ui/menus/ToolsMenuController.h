// The menu with the tools for field work, in a grid over the scene.
#pragma once

#include "Layouts.h"
#include "RealityCapturesUploadHistory.h"

namespace plom {

class ToolsMenuController : public Component {
 public:
  Event<> DataCollectionRequested, TagsRequested, RealityCaptureRequested, ReportsRequested, PitViewRequested,
      MeasureRequested, CloseMenuRequested;

  static constexpr int COLUMNS_COUNT_IN_PORTRAIT = 3, COLUMNS_COUNT_IN_LANDSCAPE = 6;
  Ref<SceneObject> DataCollectionButton, RealityCaptureButton;
  Ref<RectTransform> Card;
  Ref<GridLayout> Grid;

  // Shows the button for reality capture if the active company has a provider for reality captures. Also shows the
  // button if the company uses lidar and the phone supports meshing. Throws std::invalid_argument if the upload history
  // is null.
  void Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory,
                  bool isMeshingSupported);

  void OnEveryFrame() override;  // makes the card as wide as its visible tools need
};

void BuildToolsMenu(SceneObject& root);

}  // namespace plom
