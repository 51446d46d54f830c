// The tools for work in the field, in a grid over the scene.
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
  Ref<RectTransform> Background;
  Ref<GridLayout> Grid;

  // Offers what the active company may do. A missing history is an std::invalid_argument.
  void Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory,
                  bool isMeshingSupported);

  void OnEveryFrame() override;  // as wide as its tools, upright and lying
};

void BuildToolsMenu(SceneObject& root);

}  // namespace plom
