#include "CameraControls.h"
#include "Localisation.h"
#include "RealityCaptureMenuController.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view ICON_HISTORY = "o 12 12 9, 12 17 12 12 16 9.5";

void AddCloseMenuButton(RealityCaptureMenuController& menu, SceneObject& screen) {
  auto& close = AddCloseButtonOverScene(screen);
  close.Clicked.AddListener(&menu, &RealityCaptureMenuController::CloseMenu);
}

TextGraphic& AddMessage(SceneObject& parent, const char* name, const char* textKey) {
  SceneObject& panel = AddRoundedPanel(parent, name, Background::Glass).Object();
  RectOf(panel)
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({SCREEN_MARGIN, -2 * TOUCH_SIZE - 70})
      .SetOffsetMax({-SCREEN_MARGIN, -2 * TOUCH_SIZE});
  auto& text = AddText(panel, "Text", Localise(std::string("RealityCapture/") + textKey),
                       FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  RectOf(text.Object()).Stretch(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING);
  return text;
}

void BuildStartScreen(RealityCaptureMenuController& menu, SceneObject& start) {
  menu.StartScreen = &start;
  const auto addPanel = [&](const char* name, Colour colour, auto record) {
    SceneObject& panel = AddRectangle(start, name);
    RectOf(panel).Stretch();
    AddRecordButton(panel, "Record", colour).Clicked.AddListener(&menu, record);
    return Ref<SceneObject>(&panel);
  };
  menu.VideoPanel = addPanel("Video", DANGER_COLOUR, &RealityCaptureMenuController::StartVideoRecord);
  menu.LidarPanel = addPanel("Scan", ACCENT_COLOUR, &RealityCaptureMenuController::StartModelCapture);

  SceneObject& modes = AddRectangle(start, "Modes");
  RectOf(modes).SetAnchors({0, 0}, {1, 0}).SetPivot({0.5f, 0}).SetSizeDelta({-2 * SCREEN_MARGIN, TOUCH_SIZE});
  RectOf(modes).SetAnchoredPosition({0, SCREEN_MARGIN});
  auto& row = modes.Add<ListLayout>();
  row.IsVertical = false;
  row.ExpandsWidth = true;
  row.Spacing = SCREEN_SPACING;
  const auto addSwitch = [&](const char* name, const char* textKey, bool isScan) {
    auto& button = AddAction(modes, name, Localise(std::string("RealityCapture/") + textKey), ButtonRole::Main);
    button.Clicked.AddListener(&menu, [&menu, isScan] { menu.OnRecordSwitch(isScan); });
    return Ref<SceneObject>(&button.Object());
  };
  menu.VideoSwitch = addSwitch("VideoMode", "video", false);
  menu.LidarSwitch = addSwitch("ScanMode", "scan", true);
  menu.NothingAllowed = AddMessage(start, "NotAvailable", "not_available").Object().Parent();

  AddCloseMenuButton(menu, start);
  auto& history = AddIconButton(start, "History", ICON_HISTORY, Background::Glass);
  RectOf(history.Object()).Place({0, 1}, Vector2(TOUCH_SIZE), {SCREEN_SPACING, 0});
  history.Clicked.AddListener(&menu, &RealityCaptureMenuController::ShowHistory);
  menu.HistoryButton = &history.Object();
  menu.HistoryCounter = &AddVideosInHistoryCounter(history.Object());
}

void BuildRecordingScreen(RealityCaptureMenuController& menu, SceneObject& recording) {
  menu.RecordingScreen = &recording;
  menu.RecordTimer = &AddRecordTimer(recording);
  AddRecordButton(recording, "Stop", DANGER_COLOUR, true)
      .Clicked.AddListener(&menu, &RealityCaptureMenuController::StopVideoRecord);
  AddCloseMenuButton(menu, recording);
}

void BuildScanScreen(RealityCaptureMenuController& menu, SceneObject& scanning) {
  menu.ModelScreen = &scanning;
  AddMessage(scanning, "Hint", "scan_hint");
  AddRecordButton(scanning, "Stop", ACCENT_COLOUR, true)
      .Clicked.AddListener(&menu, &RealityCaptureMenuController::StopModelCapture);
  AddCloseMenuButton(menu, scanning);
}

}  // namespace

void BuildRealityCaptureMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  auto& menu = root.Add<RealityCaptureMenuController>();
  menu.ScreenCanvas = root.Get<Canvas>();
  menu.AccuracyBubbles = &AddAccuracyBubbles(screen);
  RectOf(menu.AccuracyBubbles->Object()).Place({0.5f, 1}, Vector2(0));
  BuildStartScreen(menu, AddCameraScreen(screen, "StartScreen"));
  BuildRecordingScreen(menu, AddCameraScreen(screen, "RecordingScreen"));
  BuildScanScreen(menu, AddCameraScreen(screen, "ModelCaptureScreen"));
  menu.History = &AddUploadHistoryMenu(screen);
  menu.History->ConfirmationDialog = &AddConfirmationDialog(root);
  menu.History->CloseButton->Clicked.AddListener(&menu, &RealityCaptureMenuController::HideHistory);
}

}  // namespace plom
