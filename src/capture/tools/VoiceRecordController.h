// Records a voice message: asks for the microphone, then shows its own small panel with the time and the buttons that
// end it. A message that has reached the longest length, or during which the application is left, ends by itself and is
// kept.
#pragma once

#include "RecordTimer.h"
#include "Screens.h"
#include "SoundCapturer.h"

namespace plom {

class VoiceRecordController : public Component {
 public:
  Event<> StopAudioRecording;    // at every end, when the clip is there already
  Event<> CancelationRequested;  // the microphone was refused; nothing begins
  // How to allow it after all, in place of the form until the user closes it.
  void ShowPermissionScreen(SceneObject& form);

  std::optional<SoundClip> RecordedAudioClip;  // the last message, or none
  std::string ClipName;                        // "CapturedSound{seconds since the start}_n.wav"
  std::string Address;                         // where the organisation keeps it; empty until it has been uploaded
  bool StopsAtMaxLength = false;               // else with the first frame after it

  // The panel. Its buttons do nothing by themselves: the screen decides what becomes of the message.
  Ref<SceneObject> RecordingView;
  Ref<RecordTimer> Timer;
  Ref<Button> StopButton, CancelButton;

  void CheckVoicePermissions();  // and starts once the user has allowed it
  void StartRecording();
  void StopRecording();
  void RemoveVoiceRecord();
  bool IsRecording() const { return _capturer.IsRecording(); }
  void CreateRecordingView() { RecordingView->SetActive(true); }
  void RemoveRecordingView() { RecordingView->SetActive(false); }

  static std::string GetDefaultAudioLength();  // the longest message, as a text

  void OnEveryFrame() override;
  void OnPause(bool isPaused) override;
  void OnDestroyed() override;

 private:
  SoundCapturer _capturer;
  Ref<SceneObject> _permissionScreen;
};

// Along the lower edge of a screen over the scene; hidden until it records. It must stay active below its parent.
VoiceRecordController& AddVoiceRecorder(SceneObject& screen);

}  // namespace plom
