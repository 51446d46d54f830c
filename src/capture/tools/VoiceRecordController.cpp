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
                                                      [voiceRecorder = Ref(this)](const std::string&, bool isGranted) {
                                                        if (!voiceRecorder) return;
                                                        if (!isGranted)
                                                          return voiceRecorder->CancelationRequested.Invoke();
                                                        voiceRecorder->CreateRecordingView();
                                                        voiceRecorder->StartRecording();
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
  if (_soundCapturer.StartRecording()) return RecordingTimer->StartTimer();
  if (auto* notifications = FindComponent<INotificationManager>())
    notifications->ShowNotification(NotificationType::Error, Localise("SystemMessages/microphone_not_available"));
  StopAudioRecording.Invoke();
}

void VoiceRecordController::StopRecording() {
  if (!IsRecording()) return;
  RecordingTimer->StopTimer();
  RecordedAudioClip = _soundCapturer.StopRecordingWithoutSave();
  ClipFileName = Format("CapturedSound{0}_n.wav", CurrentClock().FrameStartedAt());
  StopAudioRecording.Invoke();
}

void VoiceRecordController::OnEveryFrame() {
  if (!IsRecording()) return;
  const double recordedSeconds = RecordingTimer->ElapsedSeconds(),
               maxSeconds = AppSettings::Instance().AudioRecordingMaxLength;
  if (StopsAtMaxLength ? recordedSeconds >= maxSeconds : recordedSeconds > maxSeconds) StopRecording();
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
  auto& voiceRecorder = recorderObject.Add<VoiceRecordController>();
  voiceRecorder.RecordingTimer = &recorderObject.Add<RecordTimer>();

  SceneObject& recordingPanel = AddControlPanel(recorderObject);

  TextFormat timeFormat = FormatOf(TextRole::Title, Background::Glass, TextAlignment::Centre);
  timeFormat.Size = 34;
  auto& timeText = AddText(recordingPanel, "Time", RecordTimer::RESET_TIMER_TEXT, timeFormat);
  auto& recordingDot = AddImage(timeText.Object(), "Recording", DANGER_COLOUR);
  recordingDot.SetSprite(DiscSprite());
  RectOf(recordingDot.Object()).PlaceAtAnchor({0, 0.5f}, Vector2(DOT_SIZE), {SCREEN_MARGIN, 0});
  voiceRecorder.RecordingTimer->TimerTextUpdated.AddListener(
      &timeText, [&timeText](const std::string& text) { timeText.SetText(text); });
  AddText(recordingPanel, "Longest", VoiceRecordController::GetDefaultAudioLength(),
          FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));

  SceneObject& buttonRow = AddButtonRow(recordingPanel);
  voiceRecorder.CancelButton =
      &AddActionButton(buttonRow, "Cancel", Localise("Labels/cancel_label"), ButtonRole::Other, Background::Glass);
  voiceRecorder.StopButton = &AddActionButton(buttonRow, "Stop", Localise("Labels/tag_stop_recording_label"));
  voiceRecorder.RecordingView = &recordingPanel;
  recordingPanel.SetActive(false);
  return voiceRecorder;
}

}  // namespace plom
