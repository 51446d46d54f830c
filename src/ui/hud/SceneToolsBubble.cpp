/*
 * Builds the bar of captioned buttons over the scene and passes their taps on as events.
 * AddSceneToolsBubble connects the buttons to the click methods while it builds them, and whoever
 * listens to the events opens the screens. Initialize puts its counter on the tools button, so it
 * can run only after the builder has set ToolsButton.
 */
#include "SceneToolsBubble.h"

#include "Localisation.h"
#include "Tiles.h"
#include "VideosInHistoryCounter.h"

namespace plom {

void SceneToolsBubble::Initialize(const std::shared_ptr<IRealityCapturesUploadHistory>& realityCapturesUploadHistory) {
  AddVideosInHistoryCounter(ToolsButton->Object()).Initialize(realityCapturesUploadHistory);
}

void SceneToolsBubble::ToolsButtonClick() {
  // The event comes first, so a listener that enables the button during this call is overruled by
  // the next line. It has to be enabled later.
  OnToolsRequested.Invoke();
  SwitchToolsButtonState(false);
}

namespace {

// Adds a caption below the button. In each language, the button is as wide as its caption.
TextGraphic& AddCaption(Button& button, const char* term) {
  constexpr float CAPTION_MARGIN = 4;
  auto& layout = button.Object().Add<LayoutElement>();
  layout.MinimumSize = Vector2(TOUCH_TARGET_SIZE);
  TextGraphic& caption = AddCaptionBelowIcon(button, term);
  const auto fitButtonWidth = [&layout, &caption] {
    // A caption 70 units wide gives a button of 70 + 2 * 4 = 78 units.
    layout.PreferredSize = {caption.PreferredSize().x + 2 * CAPTION_MARGIN, TOUCH_TARGET_SIZE};
  };
  // The listener below runs only when the language changes, so the first width is set here.
  fitButtonWidth();
  LanguageChanged().AddListener(&layout, fitButtonWidth);
  return caption;
}

}  // namespace

SceneToolsBubble& AddSceneToolsBubble(SceneObject& parent) {
  constexpr std::string_view TOOLS_ICON = "4 4 13 13, a 16.5 16.5 4.5 -20 290";
  auto& bar = AddRoundedPanel(parent, "SceneTools", Background::Glass);
  // The width of 0 is temporary: the ContentFitter below derives it from the buttons, while the
  // height stays fixed.
  RectOf(bar.Object()).PlaceAtAnchor({0.5f, 0}, {0, TOUCH_TARGET_SIZE + SCREEN_SPACING}, {0, SCREEN_MARGIN});
  auto& layout = bar.Object().Add<ListLayout>();
  layout.IsVertical = false;
  layout.ChildAlignment = TextAlignment::Centre;
  layout.Spacing = SCREEN_SPACING;
  layout.InnerPadding = {SCREEN_SPACING, SCREEN_SPACING, 0, 0};
  auto& sizeFitter = bar.Object().Add<ContentFitter>();
  sizeFitter.FitsWidth = true;
  sizeFitter.FitsHeight = false;

  auto& bubble = bar.Object().Add<SceneToolsBubble>();
  auto& layersButton = AddIconButton(bar.Object(), "Layers", ICON_LAYERS, Background::Glass);
  layersButton.Clicked.AddListener(&bubble, &SceneToolsBubble::SceneLayersButtonClick);
  AddCaption(layersButton, "Map/layers");
  bubble.AdjustCalibration = &AddAdjustCalibrationControl(bar.Object());
  AddCaption(*bubble.AdjustCalibration->Object().Get<Button>(), "Map/adjust");
  auto& toolsButton = AddIconButton(bar.Object(), "Tools", TOOLS_ICON, Background::Glass);
  toolsButton.Clicked.AddListener(&bubble, &SceneToolsBubble::ToolsButtonClick);
  bubble.ToolsButton = &toolsButton.Object().Add<ButtonActivitySwitcher>();
  bubble.ToolsButton->VisualElements = {toolsButton.TintedGraphic, &AddCaption(toolsButton, "Tools/Title")};
  return bubble;
}

}  // namespace plom
