/*
 * Builds the objects of the capture menu in code and connects them to one
 * RealityCaptureMenuController. Each Build function fills the controller's public fields with the
 * objects that it creates and registers controller methods as click listeners, so the controller
 * has to be added before they run. Taps go straight to the controller; no state is kept here.
 */
#include "CameraControls.h"
#include "Localisation.h"
#include "RealityCaptureMenuController.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr std::string_view ICON_HISTORY = "o 12 12 9, 12 17 12 12 16 9.5";

// The start, recording and scan screens share this listener. CloseMenu itself decides whether the
// user must confirm first, so the buttons need no difference.
void AddCloseMenuButton(RealityCaptureMenuController& menu, SceneObject& screen) {
  auto& closeButton = AddCloseButtonOverScene(screen);
  closeButton.Clicked.AddListener(&menu, &RealityCaptureMenuController::CloseMenu);
}

// Returns the text and not the panel, so a caller that wants to show or hide the whole message
// must take the text object's parent. The key is completed here: "scan_hint" becomes
// "RealityCapture/scan_hint".
TextGraphic& AddMessagePanel(SceneObject& parent, const char* name, const char* textKey) {
  SceneObject& messagePanel = AddRoundedPanel(parent, name, Background::Glass).Object();
  // Both anchors lie on the top edge, so the offsets give a panel that is 70 units high, starts
  // two touch targets below the top and leaves a margin at each side.
  RectOf(messagePanel)
      .SetAnchors({0, 1}, {1, 1})
      .SetPivot({0.5f, 1})
      .SetOffsetMin({SCREEN_MARGIN, -2 * TOUCH_TARGET_SIZE - 70})
      .SetOffsetMax({-SCREEN_MARGIN, -2 * TOUCH_TARGET_SIZE});
  auto& messageText = AddText(messagePanel, "Text", Localise(std::string("RealityCapture/") + textKey),
                              FormatOf(TextRole::Body, Background::Glass, TextAlignment::Centre));
  RectOf(messageText.Object()).FillParent(SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING, SCREEN_SPACING);
  return messageText;
}

void BuildStartScreen(RealityCaptureMenuController& menu, SceneObject& startScreen) {
  menu.StartScreen = &startScreen;
  // The video and scan panels both fill the start screen and get their buttons from the same call,
  // so they overlap when both are active. Separate panels let the controller switch each mode as a
  // whole.
  const auto addRecordPanel = [&](const char* name, Colour colour, auto onRecord) {
    SceneObject& recordPanel = AddRectangle(startScreen, name);
    RectOf(recordPanel).FillParent();
    AddRecordButton(recordPanel, "Record", colour).Clicked.AddListener(&menu, onRecord);
    return Ref<SceneObject>(&recordPanel);
  };
  menu.VideoPanel = addRecordPanel("Video", DANGER_COLOUR, &RealityCaptureMenuController::StartVideoRecord);
  menu.LidarPanel = addRecordPanel("Scan", ACCENT_COLOUR, &RealityCaptureMenuController::StartModelCapture);

  SceneObject& modeSwitches = AddRectangle(startScreen, "Modes");
  // The anchors stretch the row over the width of the screen, so the size delta is added to that
  // width: the row is two margins narrower than its parent, but exactly one touch target high.
  RectOf(modeSwitches)
      .SetAnchors({0, 0}, {1, 0})
      .SetPivot({0.5f, 0})
      .SetSizeDelta({-2 * SCREEN_MARGIN, TOUCH_TARGET_SIZE});
  RectOf(modeSwitches).SetAnchoredPosition({0, SCREEN_MARGIN});
  auto& switchLayout = modeSwitches.Add<ListLayout>();
  switchLayout.IsVertical = false;
  switchLayout.ExpandsWidth = true;
  switchLayout.Spacing = SCREEN_SPACING;
  const auto addModeSwitch = [&](const char* name, const char* textKey, bool isScan) {
    auto& modeButton =
        AddActionButton(modeSwitches, name, Localise(std::string("RealityCapture/") + textKey), ButtonRole::Main);
    // isScan must be copied into the listener, because it is a parameter of addModeSwitch and is
    // gone when the user taps.
    modeButton.Clicked.AddListener(&menu, [&menu, isScan] { menu.OnRecordSwitch(isScan); });
    return Ref<SceneObject>(&modeButton.Object());
  };
  menu.VideoSwitch = addModeSwitch("VideoMode", "video", false);
  menu.LidarSwitch = addModeSwitch("ScanMode", "scan", true);
  // Takes the parent of the text, so that the glass panel disappears together with its message.
  menu.NothingAllowedMessage = AddMessagePanel(startScreen, "NotAvailable", "not_available").Object().Parent();

  AddCloseMenuButton(menu, startScreen);
  auto& historyButton = AddIconButton(startScreen, "History", ICON_HISTORY, Background::Glass);
  RectOf(historyButton.Object()).PlaceAtAnchor({0, 1}, Vector2(TOUCH_TARGET_SIZE), {SCREEN_SPACING, 0});
  historyButton.Clicked.AddListener(&menu, &RealityCaptureMenuController::ShowHistory);
  menu.HistoryButton = &historyButton.Object();
  // The counter is a part of the history button, so hiding the button hides the counter, too.
  menu.HistoryCounter = &AddVideosInHistoryCounter(historyButton.Object());
}

void BuildRecordingScreen(RealityCaptureMenuController& menu, SceneObject& recordingScreen) {
  menu.RecordingScreen = &recordingScreen;
  menu.RecordTimer = &AddRecordTimer(recordingScreen);
  // Stop keeps the video, since it leads to FinishVideo with the reason User. The close button
  // below goes through CloseMenu, where the recording may be discarded.
  AddRecordButton(recordingScreen, "Stop", DANGER_COLOUR, true)
      .Clicked.AddListener(&menu, &RealityCaptureMenuController::StopVideoRecord);
  AddCloseMenuButton(menu, recordingScreen);
}

void BuildScanScreen(RealityCaptureMenuController& menu, SceneObject& scanScreen) {
  menu.ModelScreen = &scanScreen;
  AddMessagePanel(scanScreen, "Hint", "scan_hint");
  AddRecordButton(scanScreen, "Stop", ACCENT_COLOUR, true)
      .Clicked.AddListener(&menu, &RealityCaptureMenuController::StopModelCapture);
  AddCloseMenuButton(menu, scanScreen);
}

}  // namespace

void BuildRealityCaptureMenu(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  auto& menu = root.Add<RealityCaptureMenuController>();
  // The controller must exist before the builders below are called, because they write to its
  // fields and register it as the listener.
  menu.ScreenCanvas = root.Get<Canvas>();
  menu.AccuracyBubbles = &AddAccuracyBubbles(screen);
  RectOf(menu.AccuracyBubbles->Object()).PlaceAtAnchor({0.5f, 1}, Vector2(0));
  BuildStartScreen(menu, AddCameraScreen(screen, "StartScreen"));
  BuildRecordingScreen(menu, AddCameraScreen(screen, "RecordingScreen"));
  BuildScanScreen(menu, AddCameraScreen(screen, "ModelCaptureScreen"));
  menu.HistoryPanel = &AddUploadHistoryMenu(screen);
  menu.HistoryPanel->ConfirmationDialog = &AddConfirmationDialog(root);
  // HistoryPanel must be set before this line and the one above. Closing the history only triggers
  // the event that hides it; the capture menu itself is not closed.
  menu.HistoryPanel->CloseButton->Clicked.AddListener(&menu, &RealityCaptureMenuController::HideHistory);
}

}  // namespace plom
