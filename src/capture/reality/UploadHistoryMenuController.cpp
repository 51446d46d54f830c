#include "UploadHistoryMenuController.h"

#include "Button.h"
#include "Culture.h"
#include "Localisation.h"
#include "Screens.h"
#include "SheetWidthLimiter.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

std::string LocalisedText(const char* key) { return Localise(std::string("RealityCapture/") + key); }

}  // namespace

void UploadHistoryMenuController::Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history,
                                             RectTransformFitter panelFitter) {
  if (!history) throw std::invalid_argument("[UploadHistoryMenuController]: Argument history is null");
  _panelHeightFitter = panelFitter;
  _uploadHistory = std::move(history);
  _uploadHistory->VideoUploadingStateChanged.AddListener(this, &UploadHistoryMenuController::HandleUploadStateChange);
  SendButton->Clicked.AddListener(this, &UploadHistoryMenuController::SendAllVideosRequested);
  SwipeHandler->SwipeEvent.AddListener(this, &UploadHistoryMenuController::HandleSwipe);
  PanelAnimator->Initialize(false);
  Panel->SetAnchors({0, 0}, {1, MinMenuHeightInAnchorPoints});
  for (const CapturePtr& capture : _uploadHistory->GetHistory())
    if (capture->IsComplete()) CreateRow(capture);
  MinMenuHeightInAnchorPoints *=
      _panelHeightFitter->CanvasScalerResolutionProportion() / _panelHeightFitter->ScreenResolutionProportion();
  UpdateTextsAndButton();
}

void UploadHistoryMenuController::ShowMenu() {
  Screen->SetActive(true);
  UpdateTextsAndButton();
  StartRoutine(FitPanelToRows(this));
}

void UploadHistoryMenuController::HideMenu() { Screen->SetActive(false); }

void UploadHistoryMenuController::AddVideoToHistory(const CapturePtr& capture) {
  CreateRow(capture);
  UpdateTextsAndButton();
  StartRoutine(FitPanelToRows(this));
}

void UploadHistoryMenuController::UpdateTextsAndButton() {
  const auto sendableCount = std::ranges::count_if(_rows, [](const auto& row) { return !row.first->MayBeOnServer; });
  SendButtonText->SetText(ToUpperForUser(LocalisedText(sendableCount < 2 ? "upload" : "upload_all")));
  SendCountText->SetText(sendableCount < 2 ? "" : std::to_string(sendableCount));
  SendButtonIcon->SetActive(sendableCount < 2);
  SendButton->SetInteractable(sendableCount > 0);
  for (std::size_t i = 0; i < _rows.size(); ++i) _rows[i].second->SeparatorLine->SetActive(i > 0);
  if (!_rows.empty() && _emptyListText) DestroyNow(_emptyListText);
  if (!_rows.empty() || _emptyListText) return;
  auto& placeholderText = AddText(Container->Object(), "Placeholder", LocalisedText("empty"), FormatOf(TextRole::Note));
  _emptyListText = &placeholderText.Object();
}

void UploadHistoryMenuController::HandleUploadStateChange(const CapturePtr& capture, UploadingState state) {
  if (state == UploadingState::Done) return RemoveRow(capture);
  for (const auto& [rowCapture, row] : _rows)
    if (rowCapture == capture) {
      row->SetUploadingState(state);
      return state == UploadingState::Failed ? UpdateTextsAndButton() : void();
    }
  throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture->Id));
}

void UploadHistoryMenuController::RemoveRow(const CapturePtr& capture) {
  const auto row = std::ranges::find_if(_rows, [&](const auto& entry) { return entry.first == capture; });
  if (row == _rows.end())
    throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture->Id));
  DestroyNow(Ref<SceneObject>(&row->second->Object()));
  _rows.erase(row);
  if (capture == _captureToDelete) ConfirmationDialog->HideDialog();
  UpdateTextsAndButton();
  StartRoutine(FitPanelToRows(this));
}

void UploadHistoryMenuController::SendAllVideosRequested() {
  for (const auto& [capture, row] : std::vector(_rows))
    if (!capture->MayBeOnServer && row->UploadingState() != UploadingState::Queued &&
        row->UploadingState() != UploadingState::InProgress)
      _uploadHistory->StartVideoUploading(capture);
}

void UploadHistoryMenuController::AskToDeleteRecording(std::function<void()> deleteRecording,
                                                       CapturePtr listedCapture) {
  _captureToDelete = std::move(listedCapture);
  std::string questionText = FormatQuestion(LocalisedText("video_removing_dialog_header"));
  // The question names the recording, so that the user notices if the rows have moved just before the tap.
  for (const auto& [capture, row] : _rows)
    if (capture == _captureToDelete)
      questionText += "\n" + row->CreationDateText->Text() + " (" + row->LengthText->Text() + ")";
  ConfirmationDialog->Ask(questionText, LocalisedText("yes"), std::move(deleteRecording));
}

void UploadHistoryMenuController::HandleSwipe(SwipeDirection direction) {
  if (direction == SwipeDirection::Down)
    StartRoutine(CloseBySliding(this));
  else if (Panel->AnchorMax().y >= MaxMenuHeightInAnchorPoints)
    StartRoutine(PanelAnimator->FadeIn(OccupiedArea::FullScreen));
}

Routine UploadHistoryMenuController::CloseBySliding(Ref<UploadHistoryMenuController> menu) {
  Routine animation = menu->PanelAnimator->FadeIn(OccupiedArea::None);
  co_yield animation;
  menu->CloseButton->Clicked.Invoke();
  menu->SwipeHandler->ResetSwipeStates();
}

// Makes the panel as high as its rows. Waits for the end of the frame, because only then the rows have their size.
Routine UploadHistoryMenuController::FitPanelToRows(Ref<UploadHistoryMenuController> menu) {
  co_yield EndOfFrame{};
  const float panelHeight = menu->Container->Size().y + HEADER_HEIGHT + UPLOAD_BUTTON_HEIGHT;
  const float heightFraction = menu->_panelHeightFitter->AnchorFitter(panelHeight, menu->MinMenuHeightInAnchorPoints,
                                                                      menu->MaxMenuHeightInAnchorPoints);
  menu->Panel->SetAnchors({0, 0}, {1, heightFraction});
}

void UploadHistoryMenuController::CreateRow(const CapturePtr& capture) {
  const auto rowObject = Instantiate(&BuildRecordingRow, "Recording", &Container->Object());
  auto& row = *rowObject->Get<RealityCaptureVideoButton>();
  row.Initialize(capture);
  row.SendRequested.AddListener(
      this, [this](const CapturePtr& recording) { _uploadHistory->StartVideoUploading(recording); });
  row.CancelRequested.AddListener(
      this, [this](const CapturePtr& recording) { _uploadHistory->CancelVideoUploading(recording); });
  row.DeleteRequested.AddListener(this, [this](const CapturePtr& recording) {
    const auto removeRecording = [this, recording] {
      _uploadHistory->RemoveVideoFromHistory(recording);
      RemoveRow(recording);
    };
    AskToDeleteRecording(removeRecording, recording);
  });
  _rows.emplace_back(capture, &row);
}

UploadHistoryMenuController& AddUploadHistoryMenu(SceneObject& screenRoot) {
  SceneObject& menuObject = AddRectangle(screenRoot, "HistoryScreen");  // stays active when the panel is hidden
  RectOf(menuObject).FillParent();
  auto& menu = menuObject.Add<UploadHistoryMenuController>();
  SceneObject& screen = AddRectangle(menuObject, "Screen");
  RectOf(screen).FillParent();
  menu.Screen = &screen;
  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Sheet).Object();
  RectOf(panel).FillParent();
  panel.Add<Mask>();  // clips the content during the animation
  panel.Add<SheetWidthLimiter>();
  menu.Panel = &RectOf(panel);
  menu.SwipeHandler = &panel.Add<SwipeEventHandler>();
  menu.PanelAnimator = &panel.Add<UIAnimator>();
  AddTitle(panel, LocalisedText("title"));
  menu.CloseButton = &AddCloseButton(panel);
  menu.Container = &RectOf(AddScrollingList(panel, "Recordings", true));
  auto& sendAllButton = AddActionButton(AddFooter(panel), "SendAll", "");
  menu.SendButton = &sendAllButton;
  menu.SendButtonText = sendAllButton.Object().GetInChildren<TextGraphic>(true);
  auto& countText = AddText(sendAllButton.Object(), "Number", "",
                            FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(countText.Object()).PlaceAtAnchor({1, 0.5f}, {TOUCH_TARGET_SIZE, TOUCH_TARGET_SIZE});
  menu.SendCountText = &countText;
  auto& sendIcon = AddIcon(sendAllButton.Object(), "Image", ICON_SEND, WHITE);
  RectOf(sendIcon.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_MARGIN, 0});
  menu.SendButtonIcon = &sendIcon.Object();
  screen.SetActive(false);
  return menu;
}

}  // namespace plom
