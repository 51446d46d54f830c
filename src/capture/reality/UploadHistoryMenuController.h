// The list of recordings that wait on the phone: a panel from below, with a row for each.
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
  float MaxMenuHeightInAnchorPoints = 0.75f, MinMenuHeightInAnchorPoints = 0.33f;  // shares of the screen's height
  static constexpr float HEADER_HEIGHT = 113, UPLOAD_BUTTON_HEIGHT = 48;           // canvas units

  Ref<SceneObject> Screen;
  Ref<RectTransform> Panel, Container;
  Ref<Button> CloseButton, SendButton;
  Ref<TextGraphic> SendText, SendCount;
  Ref<SceneObject> SendImage;
  Ref<DialogScreenController> ConfirmationDialog;
  Ref<SwipeEventHandler> Swipes;
  Ref<UIAnimator> PanelAnimator;

  void Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history, RectTransformFitter panelFitter);
  void ShowMenu();
  void HideMenu();
  void AddVideoToHistory(const CapturePtr& capture);
  void SendAllVideosRequested();  // but for those that may be stored
  // The question about one that is listed goes with it.
  void ConfirmDeletion(std::function<void()> deleteRecording, CapturePtr listed = nullptr);

 private:
  void CreateRow(const CapturePtr& capture);
  void HandleStateChange(const CapturePtr& capture, UploadingState state);
  void RemoveRow(const CapturePtr& capture);
  void Swiped(SwipeDirection direction);
  void UpdateLabels();
  static Routine SlideClosed(Ref<UploadHistoryMenuController> menu);
  static Routine Relayout(Ref<UploadHistoryMenuController> menu);

  std::shared_ptr<IRealityCapturesUploadHistory> _history;
  std::optional<RectTransformFitter> _fitter;
  std::vector<std::pair<CapturePtr, Ref<RealityCaptureVideoButton>>> _rows;
  Ref<SceneObject> _placeholder;
  CapturePtr _askedAbout;
};

// Below a screen's root, over everything else there; hidden at first. The screen brings the dialog.
UploadHistoryMenuController& AddUploadHistoryMenu(SceneObject& screenRoot);

}  // namespace plom
