// The panel with the recordings that are still on the phone. It has a row for each recording.
#pragma once

#include "DialogScreenController.h"
#include "RealityCaptureVideoButton.h"
#include "RealityCapturesUploadHistory.h"
#include "ScreenMetrics.h"
#include "Swipes.h"
#include "UIAnimator.h"

namespace plom {

class Button;

class UploadHistoryMenuController : public Component {
 public:
  float MaxMenuHeightInAnchorPoints = 0.75f, MinMenuHeightInAnchorPoints = 0.33f;  // fractions of the screen's height
  static constexpr float HEADER_HEIGHT = 113, UPLOAD_BUTTON_HEIGHT = 48;           // canvas units

  Ref<SceneObject> Screen;
  Ref<RectTransform> Panel, Container;
  Ref<Button> CloseButton, SendButton;
  Ref<TextGraphic> SendButtonText, SendCountText;
  Ref<SceneObject> SendButtonIcon;
  Ref<DialogScreenController> ConfirmationDialog;
  Ref<SwipeEventHandler> SwipeHandler;
  Ref<UIAnimator> PanelAnimator;

  void Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history, RectTransformFitter panelFitter);
  void ShowMenu();
  void HideMenu();
  void AddVideoToHistory(const CapturePtr& capture);
  void SendAllVideosRequested();  // skips recordings that may be on the server already
  // Asks the user, and calls deleteRecording after a "yes". The question closes if the row of listedCapture is removed.
  void AskToDeleteRecording(std::function<void()> deleteRecording, CapturePtr listedCapture = nullptr);

 private:
  void CreateRow(const CapturePtr& capture);
  void HandleUploadStateChange(const CapturePtr& capture, UploadingState state);
  void RemoveRow(const CapturePtr& capture);
  void HandleSwipe(SwipeDirection direction);
  void UpdateTextsAndButton();
  static Routine CloseBySliding(Ref<UploadHistoryMenuController> menu);
  static Routine FitPanelToRows(Ref<UploadHistoryMenuController> menu);

  std::shared_ptr<IRealityCapturesUploadHistory> _uploadHistory;
  std::optional<RectTransformFitter> _panelHeightFitter;
  std::vector<std::pair<CapturePtr, Ref<RealityCaptureVideoButton>>> _rows;
  Ref<SceneObject> _emptyListText;
  CapturePtr _captureToDelete;
};

// Adds the panel in front of the other widgets of a screen, hidden at first. The caller must set ConfirmationDialog.
UploadHistoryMenuController& AddUploadHistoryMenu(SceneObject& screenRoot);

}  // namespace plom
