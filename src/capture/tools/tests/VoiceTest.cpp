/*
 * Tests voice recording at three levels: the recorder on its screen, the timer it displays, and
 * the capturer that writes WAV files. A test microphone supplies the sound, and simulated time
 * passes through Wait(). The fixture counts stop events and refusals, which is how the tests tell
 * the ways a recording can end apart. The WAV test also requires the decoder to accept a file cut
 * off within its sound, but to reject one cut off within its header.
 */
#include "AppSettings.h"
#include "Files.h"
#include "INotificationManager.h"
#include "PlomTest.h"
#include "TestMicrophone.h"
#include "VoiceRecordController.h"

namespace plom {
namespace {

struct VoiceTest : PlomTest {
  VoiceTest() {
    AppSettings::Instance().AudioRecordingMaxLength = 4;
    Screen->Add<Canvas>();
    Recorder->StopAudioRecording.AddListener(&*RoutineHost, [this] { ++StopEventCount; });
    Recorder->CancelationRequested.AddListener(&*RoutineHost, [this] { ++RefusalCount; });
  }
  // The settings are shared through Instance(), so they are replaced with fresh ones; otherwise
  // the limit of 4 seconds would remain after the test.
  ~VoiceTest() override { AppSettings::Instance() = AppSettings::CreateInstance(Environment::ActiveForPlatform); }
  // Members are initialised in the order of declaration, so the test microphone is installed
  // before the recorder is added.
  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  const Ref<SceneObject> Screen = SceneObject::Create("Screen");
  const Ref<VoiceRecordController> Recorder = &AddVoiceRecorder(*Screen);
  int StopEventCount = 0, RefusalCount = 0;
};

TEST_F(VoiceTest, KeepsMessageWhenRecordingStops) {
  const struct {
    const char* Description;
    // In the second case, 3.95 s is just below the limit of 4 s, and the further wait of 0.2 s
    // passes it. The clip may then last 4 s, which is still within 0.1 s of the expected length.
    double RecordedSeconds;
    std::function<void()> EndRecording;
  } cases[] = {{"stopped", 2.5, [&] { Recorder->StopRecording(); }},
               {"maximum length", 3.95, [&] { Wait(0.2); }},
               {"application left", 1.5, [&] { Rig.TheEngine().NotifyPause(true); }}};
  for (const auto& [description, recordedSeconds, endRecording] : cases) {
    SCOPED_TRACE(description);
    Recorder->CheckVoicePermissions();
    EXPECT_TRUE(Recorder->RecordingView->IsActiveSelf());
    Wait(recordedSeconds);
    // All cases use the same recorder and the counter is not reset, so each case compares it with
    // its value just before the end.
    const int previousStopEventCount = StopEventCount;
    endRecording();
    EXPECT_EQ(StopEventCount, previousStopEventCount + 1);
    EXPECT_FALSE(Microphone->IsRecording());
    ASSERT_TRUE(Recorder->RecordedAudioClip);
    EXPECT_NEAR(Recorder->RecordedAudioClip->DurationSeconds(), recordedSeconds, 0.1);
  }
}

TEST_F(VoiceTest, DoesNotRecordWithoutPermissionOrMicrophone) {
  Phone.Permissions->DoesUserAgree = false;
  Recorder->CheckVoicePermissions();
  EXPECT_EQ(RefusalCount, 1);
  EXPECT_FALSE(Recorder->RecordingView->IsActiveSelf());

  // With permission granted again, the missing microphone is the only obstacle left.
  Phone.Permissions->DoesUserAgree = true;
  Microphone->HasMicrophone = false;
  Recorder->CheckVoicePermissions();
  // Both attempts together must raise exactly one stop event.
  EXPECT_EQ(StopEventCount, 1);
  EXPECT_FALSE(Recorder->IsRecording() || Recorder->RecordedAudioClip);
}

TEST_F(VoiceTest, ClosingScreenReleasesMicrophone) {
  Recorder->StartRecording();
  DestroyNow(Screen);
  EXPECT_FALSE(Microphone->IsRecording());
}

TEST_F(VoiceTest, StoppingTimerResetsDisplayedTime) {
  RecordTimer& timer = *Recorder->RecordingTimer;
  std::string displayedTime;
  timer.TimerTextUpdated.AddListener(&*RoutineHost, [&](const std::string& text) { displayedTime = text; });
  timer.StartTimer();
  // 65 seconds are 1 minute and 5 seconds; the extra 0.1 s makes sure that the last full second
  // has been reached.
  Wait(65.1);
  EXPECT_EQ(displayedTime, "01:05");
  timer.StopTimer();
  EXPECT_EQ(displayedTime, "00:00");
  // Stopping resets the displayed text, but the recorded time must survive for later use.
  EXPECT_EQ(timer.RecordedAudioTime, "01:05");
}

TEST_F(VoiceTest, WavFileContainsRecordedSound) {
  SoundCapturer capturer;
  capturer.StartRecording();
  Wait(2.5);
  // The path has no extension; the capturer is expected to append ".wav".
  const auto wavFile = capturer.StopRecording(Phone.System->Folder.Path / "message");
  ASSERT_TRUE(wavFile);
  EXPECT_EQ(wavFile->filename(), "message.wav");
  const std::string wavBytes = ReadFile(*wavFile);
  const SoundClip decodedClip = DecodeWav(wavBytes);
  // A header of 44 bytes is followed by two bytes per sample.
  EXPECT_EQ(wavBytes.size(), 44 + 2 * decodedClip.Samples.size());
  EXPECT_NEAR(decodedClip.DurationSeconds(), 2.5, 0.05);
  // Storing a sample in 16 bits rounds it to steps of about 0.00003, which the tolerance covers.
  EXPECT_NEAR(decodedClip.Samples.back(), 0.25f, 1e-4f);

  // The second half of the file is missing.
  EXPECT_NEAR(DecodeWav(wavBytes.substr(0, wavBytes.size() / 2)).DurationSeconds(), 1.25, 0.05);
  // All these lengths are shorter than the 44 bytes of the header, so no sound can be decoded.
  for (const std::size_t byteCount : {0, 11, 20, 40})
    EXPECT_THROW(DecodeWav(wavBytes.substr(0, byteCount)), std::runtime_error) << byteCount;
  EXPECT_THROW(DecodeWav("<html>Not found</html>"), std::runtime_error);
}

}  // namespace
}  // namespace plom
