// Records a voice message. Requests the permission for the microphone, then shows a small panel with the time and two
// buttons. Recording stops by itself at the maximum length, and when the user leaves the application. The message is
// kept in both cases.
#pragma once

#include "RecordTimer.h"
#include "Screens.h"
#include "SoundCapturer.h"

namespace plom {

class VoiceRecordController : public Component {
 public:
  Event<> StopAudioRecording;    // raised when a recording has ended, or could not start
  Event<> CancelationRequested;  // the user has refused the permission
  // Explains how to grant the permission for the microphone. Hides the form until the user closes the explanation.
  void ShowPermissionScreen(SceneObject& form);

  std::optional<SoundClip> RecordedAudioClip;  // the last message; may be empty
  std::string ClipFileName;                    // such as "CapturedSound12.5_n.wav"
  std::string FileUrl;                         // URL of the message on the server; empty before the upload
  bool StopsAtMaxLength = false;               // if false, a recording of exactly the maximum length continues

  // The panel that is visible while recording. The screen around the recorder handles the panel's buttons.
  Ref<SceneObject> RecordingView;
  Ref<RecordTimer> RecordingTimer;
  Ref<Button> StopButton, CancelButton;

  void CheckVoicePermissions();  // requests the permission, and starts recording if granted
  void StartRecording();
  void StopRecording();
  void RemoveVoiceRecord();
  bool IsRecording() const { return _soundCapturer.IsRecording(); }
  void CreateRecordingView() { RecordingView->SetActive(true); }
  void RemoveRecordingView() { RecordingView->SetActive(false); }

  static std::string GetDefaultAudioLength();  // the maximum length, as a text for the user

  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;
  void OnDestroyed() override;

 private:
  SoundCapturer _soundCapturer;
  Ref<SceneObject> _permissionScreen;
};

// Adds the recorder to a screen over the scene. Its panel is visible only while it records. The returned component must
// stay active, because it measures the time.
VoiceRecordController& AddVoiceRecorder(SceneObject& screen);

}  // namespace plom
