#include "SceneToolsBubble.h"

#include "Screens.h"
#include "VideosInHistoryCounter.h"

namespace plom {

void SceneToolsBubble::Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory) {
  AddVideosInHistoryCounter(ToolsButton->Object()).Initialize(realityCapturesUploadHistory);
}

void SceneToolsBubble::ToolsButtonClick() {
  OnToolsRequested.Invoke();
  SwitchToolsButtonState(false);
}

SceneToolsBubble& AddSceneToolsBubble(SceneObject& parent) {
  constexpr float WIDTH = 3 * TOUCH_SIZE + 4 * SCREEN_SPACING, HEIGHT = TOUCH_SIZE + SCREEN_SPACING;
  constexpr std::string_view TOOLS = "4 4 13 13, a 16.5 16.5 4.5 -20 290";
  auto& bar = AddPlate(parent, "SceneTools", Ground::Glass);
  RectOf(bar.Object()).Place({0.5f, 0}, {WIDTH, HEIGHT}, {0, SCREEN_MARGIN});
  auto& row = bar.Object().Add<ListLayout>();
  row.IsVertical = false;
  row.ChildAlignment = TextAlignment::Centre;
  row.Spacing = SCREEN_SPACING;

  auto& bubble = bar.Object().Add<SceneToolsBubble>();
  AddIconButton(bar.Object(), "Layers", ICON_LAYERS, Ground::Glass)
      .Clicked.AddListener(&bubble, &SceneToolsBubble::SceneLayersButtonClick);
  bubble.AdjustCalibration = &AddAdjustCalibrationControl(bar.Object());
  auto& tools = AddIconButton(bar.Object(), "Tools", TOOLS, Ground::Glass);
  tools.Clicked.AddListener(&bubble, &SceneToolsBubble::ToolsButtonClick);
  bubble.ToolsButton = &tools.Object().Add<ButtonActivitySwitcher>();
  bubble.ToolsButton->VisualElements.push_back(tools.Target);
  return bubble;
}

}  // namespace plom
