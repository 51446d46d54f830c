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
  _panelFitter = panelFitter;
  _uploadHistory = std::move(history);
  _uploadHistory->VideoUploadingStateChanged.AddListener(this, &UploadHistoryMenuController::HandleStateChange);
  SendButton->Clicked.AddListener(this, &UploadHistoryMenuController::SendAllVideosRequested);
  Swipes->SwipeEvent.AddListener(this, &UploadHistoryMenuController::HandleSwipe);
  PanelAnimator->Initialize(false);
  Panel->SetAnchors({0, 0}, {1, MinMenuHeightInAnchorPoints});
  for (const CapturePtr& capture : _uploadHistory->GetHistory())
    if (capture->IsComplete()) CreateRow(capture);
  MinMenuHeightInAnchorPoints *=
      _panelFitter->CanvasScalerResolutionProportion() / _panelFitter->ScreenResolutionProportion();
  UpdateLabels();
}

void UploadHistoryMenuController::ShowMenu() {
  Screen->SetActive(true);
  UpdateLabels();
  StartRoutine(Relayout(this));
}

void UploadHistoryMenuController::HideMenu() { Screen->SetActive(false); }

void UploadHistoryMenuController::AddVideoToHistory(const CapturePtr& capture) {
  CreateRow(capture);
  UpdateLabels();
  StartRoutine(Relayout(this));
}

void UploadHistoryMenuController::UpdateLabels() {
  const auto count = std::ranges::count_if(_rows, [](const auto& row) { return !row.first->MayBeStored; });
  SendText->SetText(ToUpperForUser(LocalisedText(count < 2 ? "upload" : "upload_all")));
  SendCount->SetText(count < 2 ? "" : std::to_string(count));
  SendImage->SetActive(count < 2);
  SendButton->SetInteractable(count > 0);
  for (std::size_t i = 0; i < _rows.size(); ++i) _rows[i].second->SeparateLine->SetActive(i > 0);
  if (!_rows.empty() && _emptyListText) DestroyNow(_emptyListText);
  if (!_rows.empty() || _emptyListText) return;
  auto& text = AddText(Container->Object(), "Placeholder", LocalisedText("empty"), FormatOf(TextRole::Note));
  _emptyListText = &text.Object();
}

void UploadHistoryMenuController::HandleStateChange(const CapturePtr& capture, UploadingState state) {
  if (state == UploadingState::Done) return RemoveRow(capture);
  for (const auto& [rowCapture, row] : _rows)
    if (rowCapture == capture) {
      row->SetUploadingState(state);
      return state == UploadingState::Failed ? UpdateLabels() : void();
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
  UpdateLabels();
  StartRoutine(Relayout(this));
}

void UploadHistoryMenuController::SendAllVideosRequested() {
  for (const auto& [capture, row] : std::vector(_rows))
    if (!capture->MayBeStored && row->UploadingState() != UploadingState::Queued &&
        row->UploadingState() != UploadingState::InProgress)
      _uploadHistory->StartVideoUploading(capture);
}

void UploadHistoryMenuController::ConfirmDeletion(std::function<void()> deleteRecording, CapturePtr listedCapture) {
  _captureToDelete = std::move(listedCapture);
  std::string question = FormatQuestion(LocalisedText("video_removing_dialog_header"));
  // The question names the recording, so that the user notices if the rows have moved just before the tap.
  for (const auto& [capture, row] : _rows)
    if (capture == _captureToDelete) question += "\n" + row->CreationDate->Text() + " (" + row->Length->Text() + ")";
  ConfirmationDialog->Ask(question, LocalisedText("yes"), std::move(deleteRecording));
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
  menu->Swipes->ResetSwipeStates();
}

// Makes the panel as high as its rows. Waits for the end of the frame, because only then the rows have their size.
Routine UploadHistoryMenuController::Relayout(Ref<UploadHistoryMenuController> menu) {
  co_yield EndOfFrame{};
  const float height = menu->Container->Size().y + HEADER_HEIGHT + UPLOAD_BUTTON_HEIGHT;
  const float heightFraction =
      menu->_panelFitter->AnchorFitter(height, menu->MinMenuHeightInAnchorPoints, menu->MaxMenuHeightInAnchorPoints);
  menu->Panel->SetAnchors({0, 0}, {1, heightFraction});
}

void UploadHistoryMenuController::CreateRow(const CapturePtr& capture) {
  const auto object = Instantiate(&BuildRecordingRow, "Recording", &Container->Object());
  auto& row = *object->Get<RealityCaptureVideoButton>();
  row.Initialize(capture);
  row.SendRequested.AddListener(
      this, [this](const CapturePtr& recording) { _uploadHistory->StartVideoUploading(recording); });
  row.CancelRequested.AddListener(
      this, [this](const CapturePtr& recording) { _uploadHistory->CancelVideoUploading(recording); });
  row.DeleteRequested.AddListener(this, [this](const CapturePtr& recording) {
    const auto remove = [this, recording] {
      _uploadHistory->RemoveVideoFromHistory(recording);
      RemoveRow(recording);
    };
    ConfirmDeletion(remove, recording);
  });
  _rows.emplace_back(capture, &row);
}

UploadHistoryMenuController& AddUploadHistoryMenu(SceneObject& screenRoot) {
  SceneObject& host = AddRectangle(screenRoot, "HistoryScreen");  // stays active when the panel is hidden
  RectOf(host).Stretch();
  auto& menu = host.Add<UploadHistoryMenuController>();
  SceneObject& screen = AddRectangle(host, "Screen");
  RectOf(screen).Stretch();
  menu.Screen = &screen;
  SceneObject& panel = AddRoundedPanel(screen, "Panel", Background::Sheet).Object();
  RectOf(panel).Stretch();
  panel.Add<Mask>();  // clips the content during the animation
  panel.Add<SheetWidthLimiter>();
  menu.Panel = &RectOf(panel);
  menu.Swipes = &panel.Add<SwipeEventHandler>();
  menu.PanelAnimator = &panel.Add<UIAnimator>();
  AddTitle(panel, LocalisedText("title"));
  menu.CloseButton = &AddCloseButton(panel);
  menu.Container = &RectOf(AddScrollingList(panel, "Recordings", true));
  auto& sendAllButton = AddAction(AddFooter(panel), "SendAll", "");
  menu.SendButton = &sendAllButton;
  menu.SendText = sendAllButton.Object().GetInChildren<TextGraphic>(true);
  auto& count = AddText(sendAllButton.Object(), "Number", "",
                        FormatOf(TextRole::Heading, Background::Glass, TextAlignment::Centre));
  RectOf(count.Object()).Place({1, 0.5f}, {TOUCH_SIZE, TOUCH_SIZE});
  menu.SendCount = &count;
  auto& image = AddIcon(sendAllButton.Object(), "Image", ICON_SEND, WHITE);
  RectOf(image.Object()).Place({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_MARGIN, 0});
  menu.SendImage = &image.Object();
  screen.SetActive(false);
  return menu;
}

}  // namespace plom
