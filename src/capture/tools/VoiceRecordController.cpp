#include "VoiceRecordController.h"

#include "AppSettings.h"
#include "Clock.h"
#include "ControlPanel.h"
#include "Culture.h"
#include "INotificationManager.h"
#include "Localisation.h"
#include "PermissionScreenController.h"
#include "PermissionsManager.h"

namespace plom {

void VoiceRecordController::CheckVoicePermissions() {
  StartRoutine(PermissionsManager().RequestPermission(MobilePermissions::VOICE_RECORD,
                                                      [controller = Ref(this)](const std::string&, bool isGranted) {
                                                        if (!controller) return;
                                                        if (!isGranted)
                                                          return controller->CancelationRequested.Invoke();
                                                        controller->CreateRecordingView();
                                                        controller->StartRecording();
                                                      }));
}

void VoiceRecordController::ShowPermissionScreen(SceneObject& form) {
  form.SetActive(false);
  auto& permissionScreen = OpenScreen<PermissionScreenController>(&BuildPermissionScreen, "PermissionScreen");
  _permissionScreen = &permissionScreen.Object();
  permissionScreen.ShowCloseButton();
  permissionScreen.OnPermissionScreenClose.AddListener(this, [&form] { form.SetActive(true); });
}

void VoiceRecordController::OnDestroyed() {
  _soundCapturer.StopRecordingWithoutSave();
  Destroy(_permissionScreen);
}

void VoiceRecordController::RemoveVoiceRecord() {
  RecordedAudioClip.reset();
  FileUrl.clear();
}

void VoiceRecordController::StartRecording() {
  RemoveVoiceRecord();
  if (_soundCapturer.StartRecording()) return Timer->StartTimer();
  if (auto* notifications = FindComponent<INotificationManager>())
    notifications->ShowNotification(NotificationType::Error, Localise("SystemMessages/microphone_not_available"));
  StopAudioRecording.Invoke();
}

void VoiceRecordController::StopRecording() {
  if (!IsRecording()) return;
  Timer->StopTimer();
  RecordedAudioClip = _soundCapturer.StopRecordingWithoutSave();
  ClipFileName = Format("CapturedSound{0}_n.wav", CurrentClock().FrameStartedAt());
  StopAudioRecording.Invoke();
}

void VoiceRecordController::OnEveryFrame() {
  if (!IsRecording()) return;
  const double seconds = Timer->ElapsedSeconds(), maxSeconds = AppSettings::Instance().AudioRecordingMaxLength;
  if (StopsAtMaxLength ? seconds >= maxSeconds : seconds > maxSeconds) StopRecording();
}

// Stops recording when the user leaves the application, because it cannot use the microphone in the background.
void VoiceRecordController::OnPause(bool isPaused) {
  if (isPaused) StopRecording();
}

std::string VoiceRecordController::GetDefaultAudioLength() {
  return Format(ToUpperForUser(Localise("NoteCreation/note_creation_recording_screen_max_time_text")),
                AppSettings::Instance().AudioRecordingMaxLength / 60);
}

VoiceRecordController& AddVoiceRecorder(SceneObject& screen) {
  constexpr float DOT_SIZE = 14;
  SceneObject& recorderObject = AddRectangle(screen, "VoiceRecorder");
  RectOf(recorderObject).FillParent();
  auto& controller = recorderObject.Add<VoiceRecordController>();
  controller.Timer = &recorderObject.Add<RecordTimer>();

  SceneObject& panel = AddControlPanel(recorderObject);

  TextFormat format = FormatOf(TextRole::Title, Background::Glass, TextAlignment::Centre);
  format.Size = 34;
  auto& timeText = AddText(panel, "Time", RecordTimer::RESET_TIMER_TEXT, format);
  auto& dot = AddImage(timeText.Object(), "Recording", DANGER_COLOUR);
  dot.SetSprite(DiscSprite());
  RectOf(dot.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(DOT_SIZE), {SCREEN_MARGIN, 0});
  controller.Timer->TimerTextUpdated.AddListener(&timeText,
                                                 [&timeText](const std::string& text) { timeText.SetText(text); });
  AddText(panel, "Longest", VoiceRecordController::GetDefaultAudioLength(),
          FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));

  SceneObject& row = AddButtonRow(panel);
  controller.CancelButton =
      &AddActionButton(row, "Cancel", Localise("Labels/cancel_label"), ButtonRole::Other, Background::Glass);
  controller.StopButton = &AddActionButton(row, "Stop", Localise("Labels/tag_stop_recording_label"));
  controller.RecordingView = &panel;
  panel.SetActive(false);
  return controller;
}

}  // namespace plom
