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
    Voice->StopAudioRecording.AddListener(&*Owner, [this] { ++Ends; });
    Voice->CancelationRequested.AddListener(&*Owner, [this] { ++Refusals; });
  }
  ~VoiceTest() override { AppSettings::Instance() = AppSettings::CreateInstance(Environment::ActiveForPlatform); }
  const std::shared_ptr<TestMicrophone> Microphone = TestMicrophone::Install();
  const Ref<SceneObject> Screen = SceneObject::Create("Screen");
  const Ref<VoiceRecordController> Voice = &AddVoiceRecorder(*Screen);
  int Ends = 0, Refusals = 0;
};

TEST_F(VoiceTest, AMessageIsKeptHoweverItEnds) {
  const struct {
    const char* Name;
    double Seconds;
    std::function<void()> End;
  } cases[] = {{"stopped", 2.5, [&] { Voice->StopRecording(); }},
               {"too long", 3.95, [&] { Wait(0.2); }},
               {"application left", 1.5, [&] { Rig.TheEngine().NotifyPause(true); }}};
  for (const auto& [name, seconds, end] : cases) {
    SCOPED_TRACE(name);
    Voice->CheckVoicePermissions();
    EXPECT_TRUE(Voice->RecordingView->IsActiveSelf());
    Wait(seconds);
    const int before = Ends;
    end();
    EXPECT_EQ(Ends, before + 1);
    EXPECT_FALSE(Microphone->IsRecording());
    ASSERT_TRUE(Voice->RecordedAudioClip);
    EXPECT_NEAR(Voice->RecordedAudioClip->Seconds(), seconds, 0.1);
  }
}

TEST_F(VoiceTest, NothingBeginsWithoutPermissionOrMicrophone) {
  Phone.Permissions->Answer = false;
  Voice->CheckVoicePermissions();
  EXPECT_EQ(Refusals, 1);
  EXPECT_FALSE(Voice->RecordingView->IsActiveSelf());

  Phone.Permissions->Answer = true;
  Microphone->HasDevice = false;
  Voice->CheckVoicePermissions();
  EXPECT_EQ(Ends, 1);
  EXPECT_FALSE(Voice->IsRecording() || Voice->RecordedAudioClip);
}

TEST_F(VoiceTest, TheMicrophoneIsFreeOnceTheScreenHasGone) {
  Voice->StartRecording();
  DestroyNow(Screen);
  EXPECT_FALSE(Microphone->IsRecording());
}

TEST_F(VoiceTest, TheTimeRunsAndStartsAnew) {
  RecordTimer& timer = *Voice->Timer;
  std::string shown;
  timer.TimerTextUpdated.AddListener(&*Owner, [&](const std::string& text) { shown = text; });
  timer.StartTimer();
  Wait(65.1);
  EXPECT_EQ(shown, "01:05");
  timer.StopTimer();
  EXPECT_EQ(shown, "00:00");
  EXPECT_EQ(timer.RecordedAudioTime, "01:05");
}

TEST_F(VoiceTest, AFileHoldsWhatWasHeard) {
  SoundCapturer capturer;
  capturer.StartRecording();
  Wait(2.5);
  const auto file = capturer.StopRecording(Phone.System->Folder.Path / "message");
  ASSERT_TRUE(file);
  EXPECT_EQ(file->filename(), "message.wav");
  const std::string bytes = ReadFile(*file);
  const SoundClip clip = DecodeWav(bytes);
  EXPECT_EQ(bytes.size(), 44 + 2 * clip.Samples.size());
  EXPECT_NEAR(clip.Seconds(), 2.5, 0.05);
  EXPECT_NEAR(clip.Samples.back(), 0.25f, 1e-4f);

  EXPECT_NEAR(DecodeWav(bytes.substr(0, bytes.size() / 2)).Seconds(), 1.25, 0.05);  // half of it came
  for (const std::size_t size : {0, 11, 20, 40})
    EXPECT_THROW(DecodeWav(bytes.substr(0, size)), std::runtime_error) << size;
  EXPECT_THROW(DecodeWav("<html>Not found</html>"), std::runtime_error);
}

}  // namespace
}  // namespace plom
