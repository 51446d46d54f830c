// How the screens of a note look.
#include "CameraControls.h"
#include "CanvasSafeArea.h"
#include "DisplayOrientation.h"
#include "Localisation.h"
#include "ReportCreationController.h"
#include "TapGuard.h"

namespace plom {
namespace {

using Note = ReportCreationController;

constexpr std::string_view ICON_FILM = "3 6 3 18 15 18 15 6 3 6, 15 11 21 7 21 17 15 13";

void AddCamera(Note& note, SceneObject& screen) {
  note.CapturingScreen = &AddCameraScreen(screen, "Camera");
  auto& photo = AddRecordButton(*note.CapturingScreen, "Photo", WHITE);
  photo.Clicked.AddListener(&note, &Note::MakePhotoButtonPressed);
  auto& rim = AddImage(photo.Object(), "Rim", GLASS_COLOUR);  // white on white otherwise
  rim.SetSprite(DiscSprite());
  rim.IsHittable = false;
  RectOf(rim.Object()).Stretch(4, 4, 4, 4);
  rim.Object().SetAsFirstSibling();

  auto& film = AddIconButton(*note.CapturingScreen, "Film", ICON_FILM, Background::Glass);
  const RectTransform& shutter = RectOf(photo.Object());
  RectOf(film.Object())
      .Place({0.5f, 0}, Vector2(TOUCH_SIZE),
             {shutter.Size().x / 2 + TOUCH_SIZE, shutter.AnchoredPosition().y + (shutter.Size().y - TOUCH_SIZE) / 2});
  film.Object().Add<TapGuard>();
  film.Clicked.AddListener(&note, &Note::RecordVideoButtonPressed);
  auto& close = AddCloseButtonOverScene(*note.CapturingScreen);
  close.Clicked.AddListener(&note, &Note::CancelButtonPressed);
}

void AddFilming(Note& note, SceneObject& screen) {
  note.VideoRecordingScreen = &AddCameraScreen(screen, "Filming");
  note.VideoTimer = &AddRecordTimer(*note.VideoRecordingScreen);
  AddRecordButton(*note.VideoRecordingScreen, "Stop", DANGER_COLOUR, true)
      .Clicked.AddListener(&note, &Note::StopVideoRecordingButtonPressed);
}

// The picture, and the button that takes another one.
ImageGraphic& AddPicture(Note& note, const char* name, void (Note::*retake)()) {
  constexpr float HEIGHT = 200, HEIGHT_LYING = 110, BUTTON_WIDTH = 130;
  SceneObject& plate = AddRoundedPanel(*note.CommentScreen->List, name, Background::Glass).Object();
  const auto fit = [&plate](ScreenOrientation) {  // a lying screen is low
    RectOf(plate).SetSizeDelta({0, DisplayOrientation::Instance().IsPortrait() ? HEIGHT : HEIGHT_LYING});
    RectOf(*plate.Parent()).SetAnchoredPosition(Vector2(0));  // from the top the list finds what is being typed
  };
  DisplayOrientation::Instance().OrientationChanged.AddListener(&note, fit);
  fit({});
  auto& picture = AddImage(plate, "Picture");
  picture.SetPreserveAspect(true);
  picture.IsHittable = false;
  RectOf(picture.Object()).Stretch(0, SCREEN_SPACING, BUTTON_WIDTH, SCREEN_SPACING);
  auto& button = AddAction(plate, "Retake", Localise("NoteCreation/retake"), ButtonRole::Other, Background::Glass);
  RectOf(button.Object()).Place({1, 0}, {BUTTON_WIDTH, TOUCH_SIZE}, {-SCREEN_SPACING, SCREEN_SPACING});
  button.Clicked.AddListener(&note, retake);
  plate.SetActive(false);
  plate.SetAsFirstSibling();
  return picture;
}

void AddEditing(Note& note, SceneObject& screen) {
  auto& form = AddContentEditing(screen, Localise("NoteCreation/title"), Localise("NoteCreation/send"));
  note.CommentScreen = &form;
  form.PhotoButtonPairController->Object().SetActive(false);  // a note begins with its picture
  note.PhotoPreview = &AddPicture(note, "PhotoPreviewPanel", &Note::RetakePhotoRequested);
  note.VideoPreview = &AddPicture(note, "VideoPreviewPanel", &Note::RetakeVideoRequested);
  note.PhotoPreviewPanel = note.PhotoPreview->Object().Parent();
  note.VideoPreviewPanel = note.VideoPreview->Object().Parent();
  auto& length = AddText(*note.VideoPreviewPanel, "Length", "",
                         FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));
  RectOf(length.Object())
      .Place({1, 0}, {RectOf(*note.VideoPreviewPanel->FindChild("Retake")).Size().x, TOUCH_SIZE},
             {-SCREEN_SPACING, TOUCH_SIZE + 2 * SCREEN_SPACING});
  note.VideoDurationText = &length;

  form.Panel->CloseRequested.AddListener(&note, &Note::DismissChangesButtonPressed);
  form.SubmitButton->Clicked.AddListener(&note, &Note::SubmitButtonPressed);
  form.AudioButtonPairController->AddButton->Clicked.AddListener(&note, &Note::RecordButtonPressed);
  form.AudioButtonPairController->RemoveButton->Clicked.AddListener(&note, &Note::RemoveVoiceButtonClicked);
  ButtonPairController& link = *form.LinkedPlacemarkPreview->Pair;
  link.AddButton->Clicked.AddListener(&note, &Note::LinkReportButtonClicked);
  link.RemoveButton->Clicked.AddListener(&note, &Note::RemoveLinkButtonClicked);
}

}  // namespace

void BuildReportCreation(SceneObject& root) {
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  root.Get<CanvasSafeArea>()->AvoidsKeyboard = true;
  auto& shield = AddImage(root, "Shield", CLEAR);  // no finger chooses anything in the scene meanwhile
  RectOf(shield.Object()).Stretch();
  shield.Object().SetAsFirstSibling();
  auto& note = root.Add<ReportCreationController>();
  AddCamera(note, screen);
  AddFilming(note, screen);
  AddEditing(note, screen);
  note.RecordScreen = &AddVoiceRecorder(screen);
  note.RecordScreen->StopsAtMaxLength = true;
  note.RecordScreen->StopButton->Clicked.AddListener(&note, &Note::StopButtonPressed);
  note.RecordScreen->CancelButton->Clicked.AddListener(&note, &Note::CancelRecordingVoice);
  note.LinkReportScreen = &AddPlacemarkPicker(root);
  note.LinkReportScreen->CancelButton->Clicked.AddListener(&note, &Note::CancelButtonPressed);
  note.Dialog = &AddConfirmationDialog(root);
}

}  // namespace plom
