#include "UploadHistoryMenuController.h"

#include "Button.h"
#include "Culture.h"
#include "ExpectGiven.h"
#include "LocalTime.h"
#include "Localisation.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr float ROW_HEIGHT = 92, PREVIEW_SIZE = 60;  // canvas units
constexpr double BYTES_PER_MEGABYTE = 1048576;
constexpr int PREVIEW_PIXELS = 256;  // enough for the sharpest screens

std::string Term(const char* key) { return Localise(std::string("RealityCapture/") + key); }

// "05:32" of "00:05:32.1200000".
std::string MinutesAndSeconds(const std::string& time) { return time.size() >= 8 ? time.substr(3, 5) : "00:00"; }

std::string LengthOf(const RealityCapture& capture) {
  if (const auto* video = dynamic_cast<const RealityCaptureVideoCreateViewModel*>(capture.Registration.get()))
    return MinutesAndSeconds(video->Coordinates.empty() ? "" : video->Coordinates.back().Time);
  return MinutesAndSeconds(
      dynamic_cast<const RealityCaptureModelCreateViewModel&>(*capture.Registration).Coordinate.Time);
}

}  // namespace

// ---- one row ----

void RealityCaptureVideoButton::Initialize(const CapturePtr& model) {
  if (!model) throw std::invalid_argument("[RealityCaptureVideoButton]: Argument model is null");
  _model = model;
  CreationDate->SetText(DatePartsForUser(ToLocalTime(model->CreationTime()), "MMMdjm"));
  Length->SetText(LengthOf(*model));
  Kind->SetText(model->IsVideo() ? "VIDEO" : "LiDAR SCAN");
  Size->SetText(Format("{0:0.##}Mb", static_cast<double>(model->FileSize()) / BYTES_PER_MEGABYTE));
  VideoPreview->SetActive(model->IsVideo());
  LidarPreview->SetActive(!model->IsVideo());
  PreviewImage->SetTexture(DefaultVideoPreviewIcon);
  PreviewImage->SetTint(ACCENT_COLOUR);
  _isPreviewExpected = model->IsVideo();
  SetUploadingState(model->UploadingState);
}

// It may be written a little later than the film. A day's films have too many pixels for one frame and for the memory.
void RealityCaptureVideoButton::OnEveryFrame() {
  if (_isPreviewExpected && std::filesystem::exists(_model->PreviewPath)) {
    _isPreviewExpected = false;
    _preview = RunJob([path = _model->PreviewPath] {
      const Image whole = ReadImage(path);
      const int side = std::min(whole.Width, whole.Height), size = std::min(side, PREVIEW_PIXELS);
      return Resized(Cropped(whole, 0, 0, side, side), size, size);
    });
  }
  if (!_preview || !_preview->IsDone()) return;
  const auto preview = std::exchange(_preview, nullptr);
  if (preview->Failure()) return;  // the icon stays
  PreviewImage->SetTexture(std::make_shared<Texture>(preview->Result()));
  PreviewImage->SetTint(WHITE);
}

void RealityCaptureVideoButton::SetUploadingState(plom::UploadingState state) {
  using enum plom::UploadingState;
  _state = state;
  const auto show = [this](const char* term, Colour colour) {
    State->SetText(Term(term));
    State->SetTint(colour);
  };
  if (state == None || state == Canceled) show("default_sending_status", HINT_COLOUR);
  if (state == Queued) show("queued_sending_status", WARNING_COLOUR);
  if (state == InProgress) show("in_progress_sending_status", ACCENT_COLOUR);
  if (state == Failed) show("failed_sending_status", DANGER_COLOUR);
  CancelButton->SetActive(state == InProgress);
  DeleteButton->SetActive(state != InProgress);
}

void RealityCaptureVideoButton::CancelUploadButtonClick() {
  CancelRequested.Invoke(_model);
  CancelButton->SetActive(false);
  DeleteButton->SetActive(true);
}

// ---- the badge ----

void VideosInHistoryCounter::Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history) {
  if (!history) throw std::invalid_argument("[VideosInHistoryCounter]: Argument history is null");
  _history = std::move(history);
  _history->VideosCountChanged.AddListener(this, [this](int) { ShowCount(); });
  ShowCount();
}

void VideosInHistoryCounter::ShowCount() {
  const int count = _history->VideosCountForActiveCompany();
  Indicator->SetActive(count != 0);
  Counter->SetText(std::to_string(count));
}

// ---- the panel ----

void UploadHistoryMenuController::Initialize(std::shared_ptr<IRealityCapturesUploadHistory> history,
                                             RectTransformFitter panelFitter) {
  if (!history) throw std::invalid_argument("[UploadHistoryMenuController]: Argument history is null");
  _fitter = panelFitter;
  _history = std::move(history);
  _history->VideoUploadingStateChanged.AddListener(this, &UploadHistoryMenuController::HandleStateChange);
  SendButton->Clicked.AddListener(this, &UploadHistoryMenuController::SendAllVideosRequested);
  Swipes->SwipeEvent.AddListener(this, &UploadHistoryMenuController::Swiped);
  PanelAnimator->Initialize(false);
  Panel->SetAnchors({0, 0}, {1, MinMenuHeightInAnchorPoints});
  for (const CapturePtr& capture : _history->GetHistory()) CreateRow(capture);
  MinMenuHeightInAnchorPoints *= _fitter->CanvasScalerResolutionProportion() / _fitter->ScreenResolutionProportion();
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
  const std::size_t count = _rows.size();
  SendText->SetText(ToUpperForUser(Term(count < 2 ? "upload" : "upload_all")));
  SendCount->SetText(count < 2 ? "" : std::to_string(count));
  SendImage->SetActive(count < 2);
  SendButton->SetInteractable(count > 0);
  for (std::size_t i = 0; i < count; ++i) _rows[i].second->SeparateLine->SetActive(i > 0);
  if (count > 0 && _placeholder) DestroyNow(_placeholder);
  if (count > 0 || _placeholder) return;
  auto& text = AddText(Container->Object(), "Placeholder", Term("empty"), FormatOf(TextRole::Note));
  _placeholder = &text.Object();
}

void UploadHistoryMenuController::HandleStateChange(const CapturePtr& capture, UploadingState state) {
  if (state == UploadingState::Done) return RemoveRow(capture);
  for (const auto& [known, row] : _rows)
    if (known == capture) return row->SetUploadingState(state);
  throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture->Id));
}

void UploadHistoryMenuController::RemoveRow(const CapturePtr& capture) {
  const auto row = std::ranges::find_if(_rows, [&](const auto& entry) { return entry.first == capture; });
  if (row == _rows.end())
    throw std::invalid_argument(Format("Video with id {0} is not found in dictionary", capture->Id));
  DestroyNow(Ref<SceneObject>(&row->second->Object()));
  _rows.erase(row);
  UpdateLabels();
  StartRoutine(Relayout(this));
}

void UploadHistoryMenuController::SendAllVideosRequested() {
  for (const auto& [capture, row] : std::vector(_rows))
    if (row->UploadingState() != UploadingState::Queued && row->UploadingState() != UploadingState::InProgress)
      _history->StartVideoUploading(capture);
}

void UploadHistoryMenuController::ShowDialogBeforeRemoving(const CapturePtr& capture) {
  const auto remove = [this, capture] {
    ConfirmationDialog->HideDialog();
    _history->RemoveVideoFromHistory(capture);
    RemoveRow(capture);
  };
  ConfirmationDialog->ShowDialog(QuestionForUser(Term("video_removing_dialog_header")), ButtonsLayout::Horizontal,
                                 {{ToUpperForUser(Term("no")), [this] { ConfirmationDialog->HideDialog(); }},
                                  {ToUpperForUser(Term("yes")), remove}});
}

void UploadHistoryMenuController::Swiped(SwipeDirection direction) {
  if (direction == SwipeDirection::Down)
    StartRoutine(SlideClosed(this));
  else if (Panel->AnchorMax().y >= MaxMenuHeightInAnchorPoints)
    StartRoutine(PanelAnimator->FadeIn(OccupiedArea::FullScreen));
}

Routine UploadHistoryMenuController::SlideClosed(Ref<UploadHistoryMenuController> menu) {
  Routine sliding = menu->PanelAnimator->FadeIn(OccupiedArea::None);
  co_yield sliding;
  menu->CloseButton->Clicked.Invoke();
  menu->Swipes->ResetSwipeStates();
}

// The panel is as high as its rows, once they have their size.
Routine UploadHistoryMenuController::Relayout(Ref<UploadHistoryMenuController> menu) {
  co_yield EndOfFrame{};
  const float height = menu->Container->Size().y + HEADER_HEIGHT + UPLOAD_BUTTON_HEIGHT;
  const float share =
      menu->_fitter->AnchorFitter(height, menu->MinMenuHeightInAnchorPoints, menu->MaxMenuHeightInAnchorPoints);
  menu->Panel->SetAnchors({0, 0}, {1, share});
}

// ---- how they look ----

namespace {

constexpr std::string_view ICON_FILM = "3 6 3 18 15 18 15 6 3 6, f 16 10 21 7 21 17 16 14";
constexpr std::string_view ICON_SCAN = "12 21 20 16.5 20 7.5 12 3 4 7.5 4 16.5 12 21, 4 16.5 12 12 20 16.5, 12 12 12 3";
constexpr std::string_view ICON_SEND = "12 4 12 19, 6 13 12 19 18 13";

void BuildRow(SceneObject& root) {
  root.Ensure<RectTransform>();
  auto& row = root.Add<RealityCaptureVideoButton>();
  root.Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  auto& line = AddImage(root, "Line", LINE_COLOUR);
  RectOf(line.Object()).SetAnchors({0, 1}, {1, 1}).SetSizeDelta({0, 1});
  row.SeparateLine = &line.Object();

  SceneObject& picture = AddRectangle(root, "Picture");
  RectOf(picture).SetAnchors({0, 0.5f}, {0, 0.5f}).SetPivot({0, 0.5f}).SetSizeDelta(Vector2(PREVIEW_SIZE));
  auto& film = AddImage(picture, "Film");
  RectOf(film.Object()).Stretch();
  row.PreviewImage = &film;
  row.VideoPreview = &film.Object();
  row.DefaultVideoPreviewIcon = IconTexture(ICON_FILM);
  auto& scan = AddImage(picture, "Scan", FIELD_COLOUR);
  RectOf(scan.Object()).Stretch();
  AddIcon(scan.Object(), "Icon", ICON_SCAN, ACCENT_COLOUR);
  row.LidarPreview = &scan.Object();

  SceneObject& texts = AddRectangle(root, "Texts");
  RectOf(texts).Stretch(PREVIEW_SIZE + SCREEN_SPACING, SCREEN_SPACING, 2 * TOUCH_SIZE, SCREEN_SPACING);
  auto& lines = texts.Add<ListLayout>();
  lines.ChildAlignment = TextAlignment::Left;
  const auto addText = [&](const char* name, TextRole role) { return &AddText(texts, name, "", FormatOf(role)); };
  row.Kind = addText("Kind", TextRole::Heading);
  row.CreationDate = addText("Date", TextRole::Note);
  TextFormat inOneLine = FormatOf(TextRole::Note);
  inOneLine.Wrap = false;
  inOneLine.Size = 13;  // also on a narrow phone
  row.CreationDate->SetFormat(inOneLine);
  SceneObject& figures = AddRectangle(texts, "Figures");
  auto& row2 = figures.Add<ListLayout>();
  row2.IsVertical = false;
  row2.Spacing = SCREEN_SPACING;
  row.Length = &AddText(figures, "Length", "", inOneLine);
  row.Size = &AddText(figures, "Size", "", inOneLine);
  row.State = addText("State", TextRole::Note);

  const auto addButton = [&](const char* name, std::string_view icon, float fromRight, auto click) {
    auto& button = AddIconButton(root, name, icon, Ground::Sheet);
    RectOf(button.Object()).Place({1, 0.5f}, Vector2(TOUCH_SIZE), {-fromRight, 0});
    button.Clicked.AddListener(&row, click);
    return Ref<SceneObject>(&button.Object());
  };
  row.SendButton = addButton("Send", ICON_SEND, TOUCH_SIZE, [&row] { row.SendButtonClick(); });
  row.DeleteButton = addButton("Delete", ICON_DELETE, 0, [&row] { row.DeleteButtonClick(); });
  row.CancelButton = addButton("Cancel", ICON_STOP, 0, [&row] { row.CancelUploadButtonClick(); });
}

}  // namespace

void UploadHistoryMenuController::CreateRow(const CapturePtr& capture) {
  const auto object = Instantiate(&BuildRow, "Recording", &Container->Object());
  auto& row = *object->Get<RealityCaptureVideoButton>();
  row.Initialize(capture);
  row.SendRequested.AddListener(this, [this](const CapturePtr& sent) { _history->StartVideoUploading(sent); });
  row.CancelRequested.AddListener(this, [this](const CapturePtr& sent) { _history->CancelVideoUploading(sent); });
  row.DeleteRequested.AddListener(this, &UploadHistoryMenuController::ShowDialogBeforeRemoving);
  _rows.emplace_back(capture, &row);
}

UploadHistoryMenuController& AddUploadHistoryMenu(SceneObject& screenRoot) {
  SceneObject& host = AddRectangle(screenRoot, "HistoryScreen");  // stays active when the panel is hidden
  RectOf(host).Stretch();
  auto& menu = host.Add<UploadHistoryMenuController>();
  SceneObject& screen = AddRectangle(host, "Screen");
  RectOf(screen).Stretch();
  menu.Screen = &screen;
  SceneObject& panel = AddPlate(screen, "Panel", Ground::Sheet).Object();
  RectOf(panel).Stretch();
  panel.Add<Mask>();  // while it slides
  menu.Panel = &RectOf(panel);
  menu.Swipes = &panel.Add<SwipeEventHandler>();
  menu.PanelAnimator = &panel.Add<UIAnimator>();
  AddTitle(panel, Term("title"));
  menu.CloseButton = &AddCloseButton(panel);
  menu.Container = &RectOf(AddScrollingList(panel, "Recordings", true));
  auto& send = AddAction(AddFooter(panel), "SendAll", "");
  menu.SendButton = &send;
  menu.SendText = send.Object().GetInChildren<TextGraphic>(true);
  auto& count = AddText(send.Object(), "Number", "", FormatOf(TextRole::Heading, Ground::Glass, TextAlignment::Centre));
  RectOf(count.Object()).Place({1, 0.5f}, {TOUCH_SIZE, TOUCH_SIZE});
  menu.SendCount = &count;
  auto& image = AddIcon(send.Object(), "Image", ICON_SEND, WHITE);
  RectOf(image.Object()).Place({1, 0.5f}, Vector2(ICON_SIZE), {-SCREEN_MARGIN, 0});
  menu.SendImage = &image.Object();
  screen.SetActive(false);
  return menu;
}

VideosInHistoryCounter& AddVideosInHistoryCounter(SceneObject& button) {
  constexpr float SIZE = 24;
  auto& disc = AddImage(button, "Badge", DANGER_COLOUR);
  disc.SetSprite(DiscSprite());
  disc.IsHit = false;
  RectOf(disc.Object()).Place({1, 1}, Vector2(SIZE));
  auto& counter = button.Add<VideosInHistoryCounter>();
  TextFormat format = FormatOf(TextRole::Note, Ground::Glass, TextAlignment::Centre);
  format.Tint = WHITE;
  auto& text = AddText(disc.Object(), "Number", "", format);
  RectOf(text.Object()).Stretch();
  counter.Counter = &text;
  counter.Indicator = &disc.Object();
  return counter;
}

}  // namespace plom
