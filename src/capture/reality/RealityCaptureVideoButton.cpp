/*
 * Shows one recording as a row of the history list, with its picture, figures, upload state and
 * buttons. BuildRecordingRow creates the objects and fills the component's fields, so it must run
 * before Initialize, which takes the recording and sets the texts. OnEveryFrame then adapts the
 * row's height and swaps the icon for the real preview when a background job has loaded it.
 * SetUploadingState can be called again whenever the upload changes, but only after Initialize,
 * because it reads the recording.
 */
#include "RealityCaptureVideoButton.h"

#include "Button.h"
#include "Culture.h"
#include "LocalTime.h"
#include "Localisation.h"
#include "Screens.h"
#include "TapGuard.h"

namespace plom {
namespace {

constexpr float ROW_HEIGHT = 92, PREVIEW_SIZE = 60;  // canvas units
constexpr double BYTES_PER_MEGABYTE = 1048576;
constexpr int PREVIEW_PIXELS = 256;  // width of the loaded preview; enough for the sharpest screens
constexpr std::string_view ICON_VIDEO = "3 6 3 18 15 18 15 6 3 6, f 16 10 21 7 21 17 16 14";
constexpr std::string_view ICON_SCAN = "12 21 20 16.5 20 7.5 12 3 4 7.5 4 16.5 12 21, 4 16.5 12 12 20 16.5, 12 12 12 3";

// Returns the minutes and seconds of a duration, such as "05:32" for "00:05:32.1200000".
std::string MinutesAndSeconds(const std::string& time) { return time.size() >= 8 ? time.substr(3, 5) : "00:00"; }

// A video has no stored length, so the time of its last recorded pose is used; without poses the
// result is "00:00". A registration that is not a video must be a scan, otherwise the cast to a
// reference throws std::bad_cast. Registration must not be null.
std::string DurationOf(const RealityCapture& capture) {
  if (const auto* videoRegistration =
          dynamic_cast<const RealityCaptureVideoCreateViewModel*>(capture.Registration.get()))
    return MinutesAndSeconds(videoRegistration->Coordinates.empty() ? "" : videoRegistration->Coordinates.back().Time);
  return MinutesAndSeconds(
      dynamic_cast<const RealityCaptureModelCreateViewModel&>(*capture.Registration).Coordinate.Time);
}

}  // namespace

void RealityCaptureVideoButton::Initialize(const CapturePtr& model) {
  if (!model) throw std::invalid_argument("[RealityCaptureVideoButton]: Argument model is null");
  _capture = model;
  CreationDateText->SetText(FormatDateForUser(ToLocalTime(model->CreationTime()), "yMMMdjm"));
  LengthText->SetText(DurationOf(*model));
  KindText->SetText(model->IsVideo() ? "VIDEO" : "LiDAR SCAN");
  // Shows at most two decimals and drops zeros at the end: 1572864 bytes become "1.5Mb".
  SizeText->SetText(Format("{0:0.##}Mb", static_cast<double>(model->FileSize()) / BYTES_PER_MEGABYTE));
  VideoPreview->SetActive(model->IsVideo());
  LidarPreview->SetActive(!model->IsVideo());
  // The icon stands in until the preview is loaded, and remains if loading fails.
  PreviewImage->SetTexture(DefaultVideoPreviewIcon);
  PreviewImage->SetTint(ACCENT_COLOUR);
  // Scans show LidarPreview instead, so no preview file is awaited for them.
  _isWaitingForPreview = model->IsVideo();
  // Must come after _capture is set, because the state text depends on the recording's
  // MayBeOnServer.
  SetUploadingState(model->UploadingState);
}

// Makes the row higher if its text needs more lines, such as the date on a narrow phone.
void RealityCaptureVideoButton::FitRowToText() const {
  // A reference, so that the exchange below writes straight into the layout element.
  float& rowHeight = Object().Get<LayoutElement>()->PreferredSize.y;
  const float textHeight = PreferredSizeOf(*CreationDateText->Object().Parent()).y + 2 * SCREEN_SPACING;
  // ROW_HEIGHT is the minimum: text that needs 80 units with its spacing gives a row of 92, and
  // 110 gives 110. The exchange stores the new height and returns the old one, so the layout is
  // marked as changed only when the height differs, and not in every frame.
  if (const float requiredHeight = std::max(ROW_HEIGHT, textHeight);
      requiredHeight != std::exchange(rowHeight, requiredHeight))
    Object().MarkSubtreeChanged();
}

// Loads the preview as soon as its file exists, which may be a little later than the video. Another thread makes the
// picture smaller: at full size, the previews of a whole day would need too much memory.
void RealityCaptureVideoButton::OnEveryFrame() {
  FitRowToText();
  // The flag is tested first, so the disk is no longer asked in each frame once the preview was
  // found.
  if (_isWaitingForPreview && std::filesystem::exists(_capture->PreviewPath)) {
    _isWaitingForPreview = false;
    // The path is copied into the job, so the other thread does not touch this row or its
    // recording.
    _previewJob = RunJob([path = _capture->PreviewPath] {
      const Image fullImage = ReadImage(path);
      // Cuts a square and never enlarges it: 1080 x 1920 is cropped to 1080 x 1080 and reduced to
      // 256 x 256, while 200 x 300 ends as 200 x 200.
      const int croppedSize = std::min(fullImage.Width, fullImage.Height),
                previewSize = std::min(croppedSize, PREVIEW_PIXELS);
      return Resized(Cropped(fullImage, 0, 0, croppedSize, croppedSize), previewSize, previewSize);
    });
  }
  if (!_previewJob || !_previewJob->IsDone()) return;
  // Emptying _previewJob makes sure that a finished job is handled once, whether it succeeded or
  // failed.
  const auto finishedPreviewJob = std::exchange(_previewJob, nullptr);
  if (finishedPreviewJob->Failure()) return;  // the icon stays visible instead of a preview
  PreviewImage->SetTexture(std::make_shared<Texture>(finishedPreviewJob->Result()));
  // Replaces the accent tint, which was meant for the icon.
  PreviewImage->SetTint(WHITE);
}

void RealityCaptureVideoButton::SetUploadingState(plom::UploadingState state) {
  using enum plom::UploadingState;
  _state = state;
  const auto showStateText = [this](const char* stateKey, Colour colour) {
    StateText->SetText(Localise(std::string("RealityCapture/") + stateKey));
    StateText->SetTint(colour);
  };
  // Queued and InProgress are left out, so the warning about the server below can't hide the
  // progress of a current upload.
  const bool canBeSent = state == None || state == Canceled || state == Failed;
  if (state == None || state == Canceled) showStateText("default_sending_status", HINT_COLOUR);
  if (state == Queued) showStateText("queued_sending_status", WARNING_COLOUR);
  if (state == InProgress) showStateText("in_progress_sending_status", ACCENT_COLOUR);
  if (state == Failed) showStateText("failed_sending_status", DANGER_COLOUR);
  // Must stay after the lines above, because it overwrites their text. A failed upload that may
  // have reached the server thus shows "may_be_stored_status" and not "failed_sending_status".
  if (canBeSent && _capture->MayBeOnServer) showStateText("may_be_stored_status", WARNING_COLOUR);
  // Cancel and Delete lie at the same place in the row, so exactly one of them is active. A
  // recording therefore can't be deleted from its row during its upload.
  CancelButton->SetActive(state == InProgress);
  DeleteButton->SetActive(state != InProgress);
}

void RealityCaptureVideoButton::CancelUploadButtonClick() {
  // The buttons are switched at once, without waiting for the upload to stop. The state text and
  // _state change only when SetUploadingState is called.
  CancelRequested.Invoke(_capture);
  CancelButton->SetActive(false);
  DeleteButton->SetActive(true);
}

void BuildRecordingRow(SceneObject& root) {
  root.GetOrAdd<RectTransform>();
  auto& recordingRow = root.Add<RealityCaptureVideoButton>();
  // FitRowToText looks for this element on the row's own object and raises its height when
  // necessary.
  root.Add<LayoutElement>().PreferredSize = {-1, ROW_HEIGHT};
  auto& separatorLine = AddImage(root, "Line", SEPARATOR_COLOUR);
  RectOf(separatorLine.Object()).SetAnchors({0, 1}, {1, 1}).SetSizeDelta({0, 1});
  recordingRow.SeparatorLine = &separatorLine.Object();

  SceneObject& previewArea = AddRectangle(root, "Picture");
  RectOf(previewArea).SetAnchors({0, 0.5f}, {0, 0.5f}).SetPivot({0, 0.5f}).SetSizeDelta(Vector2(PREVIEW_SIZE));
  auto& videoPreview = AddImage(previewArea, "Film");
  RectOf(videoPreview.Object()).FillParent();
  recordingRow.PreviewImage = &videoPreview;
  recordingRow.VideoPreview = &videoPreview.Object();
  recordingRow.DefaultVideoPreviewIcon = IconTexture(ICON_VIDEO);
  auto& scanPreview = AddImage(previewArea, "Scan", FIELD_COLOUR);
  RectOf(scanPreview.Object()).FillParent();
  AddIcon(scanPreview.Object(), "Icon", ICON_SCAN, ACCENT_COLOUR);
  recordingRow.LidarPreview = &scanPreview.Object();

  SceneObject& textColumn = AddRectangle(root, "Texts");
  // Leaves room for the picture on the left and for two buttons side by side on the right.
  RectOf(textColumn).FillParent(PREVIEW_SIZE + SCREEN_SPACING, SCREEN_SPACING, 2 * TOUCH_TARGET_SIZE, SCREEN_SPACING);
  auto& textLayout = textColumn.Add<ListLayout>();
  textLayout.ChildAlignment = TextAlignment::Left;
  // FitRowToText measures the parent of the date text, so the date must stay a direct child of
  // this column. Otherwise the row's height would follow something else.
  const auto addText = [&](const char* name, TextRole role) { return &AddText(textColumn, name, "", FormatOf(role)); };
  recordingRow.KindText = addText("Kind", TextRole::Heading);
  recordingRow.CreationDateText = addText("Date", TextRole::Note);
  TextFormat smallTextFormat = FormatOf(TextRole::Note);
  smallTextFormat.Size = 13;  // fits on a narrow phone
  recordingRow.CreationDateText->SetFormat(smallTextFormat);
  TextFormat singleLineFormat = smallTextFormat;
  // Length and size share one line, so they must not wrap. The date may wrap, and the row then
  // grows.
  singleLineFormat.Wrap = false;
  SceneObject& detailRow = AddRectangle(textColumn, "Figures");
  auto& detailLayout = detailRow.Add<ListLayout>();
  detailLayout.IsVertical = false;
  detailLayout.Spacing = SCREEN_SPACING;
  recordingRow.LengthText = &AddText(detailRow, "Length", "", singleLineFormat);
  recordingRow.SizeText = &AddText(detailRow, "Size", "", singleLineFormat);
  recordingRow.StateText = addText("State", TextRole::Note);

  // rightOffset is the distance from the row's right edge: 0 puts a button at the edge, and
  // TOUCH_TARGET_SIZE puts it one button further left.
  const auto addButton = [&](const char* name, std::string_view icon, float rightOffset, auto onClick) {
    auto& rowButton = AddIconButton(root, name, icon, Background::Sheet);
    RectOf(rowButton.Object()).PlaceAtAnchor({1, 0.5f}, Vector2(TOUCH_TARGET_SIZE), {-rightOffset, 0});
    rowButton.Clicked.AddListener(&recordingRow, onClick);
    return Ref<SceneObject>(&rowButton.Object());
  };
  recordingRow.SendButton =
      addButton("Send", ICON_SEND, TOUCH_TARGET_SIZE, [&recordingRow] { recordingRow.SendButtonClick(); });
  // Ignores the second tap of a double tap, because it would remove the recording from the queue.
  recordingRow.SendButton->Add<TapGuard>().GuardsRepeatedTaps = true;
  recordingRow.DeleteButton =
      addButton("Delete", ICON_DELETE, 0, [&recordingRow] { recordingRow.DeleteButtonClick(); });
  // Has the same offset as Delete on purpose, since SetUploadingState shows only one of the two.
  recordingRow.CancelButton =
      addButton("Cancel", ICON_STOP, 0, [&recordingRow] { recordingRow.CancelUploadButtonClick(); });
}

}  // namespace plom
