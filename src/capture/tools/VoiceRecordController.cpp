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
                                                      [voice = Ref(this)](const std::string&, bool isGranted) {
                                                        if (!voice) return;
                                                        if (!isGranted) return voice->CancelationRequested.Invoke();
                                                        voice->CreateRecordingView();
                                                        voice->StartRecording();
                                                      }));
}

void VoiceRecordController::ShowPermissionScreen(SceneObject& form) {
  form.SetActive(false);
  auto& screen = OpenScreen<PermissionScreenController>(&BuildPermissionScreen, "PermissionScreen");
  _permissionScreen = &screen.Object();
  screen.ShowCloseButton();
  screen.OnPermissionScreenClose.AddListener(this, [&form] { form.SetActive(true); });
}

void VoiceRecordController::OnDestroyed() {
  _capturer.StopRecordingWithoutSave();
  Destroy(_permissionScreen);
}

void VoiceRecordController::RemoveVoiceRecord() {
  RecordedAudioClip.reset();
  Address.clear();
}

void VoiceRecordController::StartRecording() {
  RemoveVoiceRecord();
  if (_capturer.StartRecording()) return Timer->StartTimer();
  if (auto* notices = FindComponent<INotificationManager>())
    notices->ShowNotification(NotificationType::Error, Localise("SystemMessages/microphone_not_available"));
  StopAudioRecording.Invoke();
}

void VoiceRecordController::StopRecording() {
  if (!IsRecording()) return;
  Timer->StopTimer();
  RecordedAudioClip = _capturer.StopRecordingWithoutSave();
  ClipName = Format("CapturedSound{0}_n.wav", CurrentClock().FrameSeconds());
  StopAudioRecording.Invoke();
}

void VoiceRecordController::OnEveryFrame() {
  if (!IsRecording()) return;
  const double seconds = Timer->Seconds(), longest = AppSettings::Instance().AudioRecordingMaxLength;
  if (StopsAtMaxLength ? seconds >= longest : seconds > longest) StopRecording();
}

// The phone takes the microphone away from an application that is not seen.
void VoiceRecordController::OnPause(bool isPaused) {
  if (isPaused) StopRecording();
}

std::string VoiceRecordController::GetDefaultAudioLength() {
  return Format(ToUpperForUser(Localise("NoteCreation/note_creation_recording_screen_max_time_text")),
                AppSettings::Instance().AudioRecordingMaxLength / 60);
}

VoiceRecordController& AddVoiceRecorder(SceneObject& screen) {
  constexpr float DOT = 14;
  SceneObject& recorder = AddRectangle(screen, "VoiceRecorder");
  RectOf(recorder).Stretch();
  auto& voice = recorder.Add<VoiceRecordController>();
  voice.Timer = &recorder.Add<RecordTimer>();

  SceneObject& panel = AddControlPanel(recorder);

  TextFormat format = FormatOf(TextRole::Title, Background::Glass, TextAlignment::Centre);
  format.Size = 34;
  auto& time = AddText(panel, "Time", RecordTimer::RESET_TIMER_TEXT, format);
  auto& dot = AddImage(time.Object(), "Recording", DANGER_COLOUR);
  dot.SetSprite(DiscSprite());
  RectOf(dot.Object()).Place({0, 0.5f}, Vector2(DOT), {SCREEN_MARGIN, 0});
  voice.Timer->TimerTextUpdated.AddListener(&time, [&time](const std::string& text) { time.SetText(text); });
  AddText(panel, "Longest", VoiceRecordController::GetDefaultAudioLength(),
          FormatOf(TextRole::Note, Background::Glass, TextAlignment::Centre));

  SceneObject& row = AddButtonRow(panel);
  voice.CancelButton = &AddAction(row, "Cancel", Localise("Labels/cancel_label"), ButtonRole::Other, Background::Glass);
  voice.StopButton = &AddAction(row, "Stop", Localise("Labels/tag_stop_recording_label"));
  voice.RecordingView = &panel;
  panel.SetActive(false);
  return voice;
}

}  // namespace plom
