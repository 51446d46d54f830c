// Builds the screens on which the user creates a note.
#include "CameraControls.h"
#include "CanvasSafeArea.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "ReportCreationController.h"
#include "TapGuard.h"

namespace plom {
namespace {

using Note = ReportCreationController;

constexpr std::string_view ICON_VIDEO = "3 6 3 18 15 18 15 6 3 6, 15 11 21 7 21 17 15 13";

// Builds the camera screen: the photo button, the video button beside it and a close button. The
// controller shows and hides it as a whole through CapturingScreen.
void AddPhotoScreen(Note& note, SceneObject& screen) {
  note.CapturingScreen = &AddCameraScreen(screen, "Camera");
  auto& photoButton = AddRecordButton(*note.CapturingScreen, "Photo", WHITE);
  photoButton.Clicked.AddListener(&note, &Note::MakePhotoButtonPressed);
  auto& darkRing = AddImage(photoButton.Object(), "Rim", GLASS_COLOUR);  // inside the white button
  darkRing.SetSprite(DiscSprite());
  // The ring covers most of the button, so it must let taps through.
  darkRing.IsHittable = false;
  RectOf(darkRing.Object()).FillParent(4, 4, 4, 4);
  darkRing.Object().SetAsFirstSibling();

  auto& videoButton = AddIconButton(*note.CapturingScreen, "Film", ICON_VIDEO, Background::Glass);
  const RectTransform& photoButtonRect = RectOf(photoButton.Object());
  // The offset is measured from the bottom centre and derived from the photo button, so both stay
  // aligned if its size changes. With a photo button of 80 by 80 at y 40 and a touch target of 48,
  // it is x = 40 + 48 = 88 and y = 40 + (80 - 48) / 2 = 56.
  RectOf(videoButton.Object())
      .PlaceAtAnchor({0.5f, 0}, Vector2(TOUCH_TARGET_SIZE),
                     {photoButtonRect.Size().x / 2 + TOUCH_TARGET_SIZE,
                      photoButtonRect.AnchoredPosition().y + (photoButtonRect.Size().y - TOUCH_TARGET_SIZE) / 2});
  videoButton.Object().Add<TapGuard>();
  videoButton.Clicked.AddListener(&note, &Note::RecordVideoButtonPressed);
  auto& closeButton = AddCloseButtonOverScene(*note.CapturingScreen);
  closeButton.Clicked.AddListener(&note, &Note::CancelButtonPressed);
}

// Both widgets belong to VideoRecordingScreen, which StartVideo() activates after it has taken the
// preview image.
void AddVideoScreen(Note& note, SceneObject& screen) {
  note.VideoRecordingScreen = &AddCameraScreen(screen, "Filming");
  note.VideoTimer = &AddRecordTimer(*note.VideoRecordingScreen);
  AddRecordButton(*note.VideoRecordingScreen, "Stop", DANGER_COLOUR, true)
      .Clicked.AddListener(&note, &Note::StopVideoRecordingButtonPressed);
}

// Adds a preview of the photo or video to the form, with a button that takes a new one.
ImageGraphic& AddPreview(Note& note, const char* name, void (Note::*retake)()) {
  constexpr float PORTRAIT_HEIGHT = 200, LANDSCAPE_HEIGHT = 110, BUTTON_WIDTH = 130;
  SceneObject& previewPanel = AddRoundedPanel(*note.CommentScreen->List, name, Background::Glass).Object();
  // Reduces the height of the preview in landscape.
  const auto updatePreviewHeight = [&previewPanel](ScreenOrientation) {
    RectOf(previewPanel)
        .SetSizeDelta({0, DisplayOrientation::Instance().IsPortrait() ? PORTRAIT_HEIGHT : LANDSCAPE_HEIGHT});
    RectOf(*previewPanel.Parent()).SetAnchoredPosition(Vector2(0));  // scrolls the form to its top
  };
  DisplayOrientation::Instance().OrientationChanged.AddListener(&note, updatePreviewHeight);
  // Sets the initial height. The empty argument does no harm, because the lambda ignores it and
  // asks DisplayOrientation itself.
  updatePreviewHeight({});
  auto& previewImage = AddImage(previewPanel, "Picture");
  previewImage.SetPreserveAspect(true);
  previewImage.IsHittable = false;
  // Keeps a strip of BUTTON_WIDTH free on the right for the Retake button and, on the video panel,
  // the duration above it.
  RectOf(previewImage.Object()).FillParent(0, SCREEN_SPACING, BUTTON_WIDTH, SCREEN_SPACING);
  auto& retakeButton =
      AddActionButton(previewPanel, "Retake", Localise("NoteCreation/retake"), ButtonRole::Other, Background::Glass);
  RectOf(retakeButton.Object())
      .PlaceAtAnchor({1, 0}, {BUTTON_WIDTH, TOUCH_TARGET_SIZE}, {-SCREEN_SPACING, SCREEN_SPACING});
  retakeButton.Clicked.AddListener(&note, retake);
  // ShowMediaPreview() later activates the panel that fits the photo or video.
  previewPanel.SetActive(false);
  previewPanel.SetAsFirstSibling();
  return previewImage;
}

void AddForm(Note& note, SceneObject& screen) {
  auto& form = AddContentForm(screen, Localise("NoteCreation/title"), Localise("NoteCreation/send"));
  // Must be set before AddPreview() is called, which adds its panel to the list of this form.
  note.CommentScreen = &form;
  form.PhotoButtonPairController->Object().SetActive(false);  // the two previews below replace this row
  note.PhotoPreview = &AddPreview(note, "PhotoPreviewPanel", &Note::RetakePhotoRequested);
  note.VideoPreview = &AddPreview(note, "VideoPreviewPanel", &Note::RetakeVideoRequested);
  // AddPreview() returns the image, whose parent is the panel to show or hide.
  note.PhotoPreviewPanel = note.PhotoPreview->Object().Parent();
  note.VideoPreviewPanel = note.VideoPreview->Object().Parent();
  auto& durationText = AddText(*note.VideoPreviewPanel, "Length", "",
                               FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  // Finds the button by the name that AddPreview() gave it and takes over its width. The vertical
  // offset skips the spacing below the button, the button and another spacing: with a target of 48
  // and a spacing of 16, the button spans 16 to 64 and the text starts at 48 + 2 * 16 = 80.
  RectOf(durationText.Object())
      .PlaceAtAnchor({1, 0}, {RectOf(*note.VideoPreviewPanel->FindChild("Retake")).Size().x, TOUCH_TARGET_SIZE},
                     {-SCREEN_SPACING, TOUCH_TARGET_SIZE + 2 * SCREEN_SPACING});
  note.VideoDurationText = &durationText;

  form.Panel->CloseRequested.AddListener(&note, &Note::DismissChangesButtonPressed);
  form.SubmitButton->Clicked.AddListener(&note, &Note::SubmitButtonPressed);
  form.AudioButtonPairController->AddMediaButton->Clicked.AddListener(&note, &Note::RecordButtonPressed);
  form.AudioButtonPairController->RemoveButton->Clicked.AddListener(&note, &Note::RemoveVoiceButtonClicked);
  ButtonPairController& linkRow = *form.LinkedPlacemarkPreview->LinkButtonPair;
  linkRow.AddMediaButton->Clicked.AddListener(&note, &Note::LinkReportButtonClicked);
  linkRow.RemoveButton->Clicked.AddListener(&note, &Note::RemoveLinkButtonClicked);
}

}  // namespace

// Creates the controller first, then the screens, since each builder stores its widgets in the
// controller and connects buttons to it. The root must already have a CanvasSafeArea.
void BuildReportCreation(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  auto& touchBlocker = AddImage(root, "Shield", TRANSPARENT);  // blocks taps on the scene
  RectOf(touchBlocker.Object()).FillParent();
  // The screen was added before the shield. Without this line the shield would come after it and
  // take the taps meant for its buttons.
  touchBlocker.Object().SetAsFirstSibling();
  auto& note = root.Add<ReportCreationController>();
  AddPhotoScreen(note, screen);
  AddVideoScreen(note, screen);
  AddForm(note, screen);
  // The controller's OnCreated() subscribes to events of RecordScreen and LinkReportScreen, so
  // both must be set before it runs.
  note.RecordScreen = &AddVoiceRecorder(screen);
  note.RecordScreen->StopsAtMaxLength = true;
  note.RecordScreen->StopButton->Clicked.AddListener(&note, &Note::StopButtonPressed);
  // Cancel also stops the recorder, but marks the message as unwanted first.
  note.RecordScreen->CancelButton->Clicked.AddListener(&note, &Note::CancelRecordingVoice);
  note.LinkReportScreen = &AddPlacemarkPicker(root);
  note.LinkReportScreen->CancelButton->Clicked.AddListener(&note, &Note::CancelButtonPressed);
  note.Dialog = &AddConfirmationDialog(root);
}

}  // namespace plom
