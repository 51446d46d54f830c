/*
 * Runs the video recorder and the screenshot routine against a simulated phone, frame by frame. A
 * video's result reaches the test through the callback given to Finish(), and the tests look at it
 * only after running further frames. The recorder tests share one fixture, whose phone folder
 * shows which files are left over.
 */
#include "SceneVideoRecorder.h"

#include "Canvas.h"
#include "NotificationController.h"
#include "NotificationManager.h"
#include "PlomTest.h"
#include "ScreenPhoto.h"
#include "Widgets.h"

namespace plom {
namespace {

struct SceneVideoRecorderTest : PlomTest {
  // Counts the entries directly inside the phone's folder, without descending into subfolders. The
  // empty braces become a default directory iterator, which marks the end.
  std::size_t FileCount() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(Phone.System->Folder.Path), {}));
  }
  const VideoFormat SmallVideoFormat{.Width = 108, .Height = 192, .FramesPerSecond = 15};
  Ref<SceneVideoRecorder> Recorder = &SceneObject::Create("Film")->Add<SceneVideoRecorder>();
};

TEST_F(SceneVideoRecorderTest, FinishesVideoAfterScreenIsDestroyed) {
  Recorder->Start(SmallVideoFormat);
  Rig.Wait(1);
  // One second at 15 frames per second gives 15 frames; the tolerance admits one more or less at
  // the ends.
  EXPECT_NEAR(static_cast<double>(Phone.VideoRecorder->FrameTimes.size()), 15, 1);  // although the screen has drawn 30
  std::filesystem::path videoFile;
  Recorder->Finish([&](const std::filesystem::path& path, const std::string& failure) {
    EXPECT_EQ(failure, "");
    videoFile = path;
  });
  // The object goes after Finish() but before the next frames, so the callback has to arrive
  // without it. The callback writes to local variables by reference, so those frames must run
  // before the test returns.
  DestroyNow(Ref<SceneObject>(&Recorder->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(ReadFile(videoFile), "film");
}

TEST_F(SceneVideoRecorderTest, DeletesUnfinishedAndFailedVideos) {
  Recorder->Start(SmallVideoFormat);
  // Finish() was not called, so nobody will receive this video and its file must go.
  DestroyNow(Ref<SceneObject>(&Recorder->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(FileCount(), 0u);

  Phone.VideoRecorder->Failure = "The disk is full.";
  // The first recorder was destroyed together with its object, so the second part needs a new one.
  Recorder = &SceneObject::Create("Film")->Add<SceneVideoRecorder>();
  Recorder->Start(SmallVideoFormat);
  std::string failure;
  Recorder->Finish([&](const std::filesystem::path&, const std::string& text) { failure = text; });
  Rig.RunFrames(2);
  EXPECT_EQ(failure, "The disk is full.");
  EXPECT_EQ(FileCount(), 0u);
}

TEST_F(SceneVideoRecorderTest, KeepsVideoWhenDiskGetsFull) {
  Recorder->Start(SmallVideoFormat);
  Rig.Wait(1);
  // No disk can offer this many free bytes, so the recorder must stop by itself within the next
  // frames.
  Recorder->MinFreeBytes = std::numeric_limits<std::uintmax_t>::max();
  Rig.RunFrames(2);
  EXPECT_FALSE(Recorder->IsRunning());
  std::filesystem::path videoFile;
  // Finish() still has to deliver what was recorded before the recorder stopped by itself.
  Recorder->Finish([&](const std::filesystem::path& path, const std::string&) { videoFile = path; });
  Rig.RunFrames(2);
  EXPECT_EQ(ReadFile(videoFile), "film");
  EXPECT_THROW(Recorder->Start(SmallVideoFormat), std::runtime_error);
}

// Photos must show permanent warnings: the office must also know that the scene may be in the wrong place.
TEST_F(SceneVideoRecorderTest, PhotoShowsOnlyPermanentWarnings) {
  using enum NotificationType;
  const auto canvas = SceneObject::Create("Notifications");
  canvas->Add<Canvas>();
  SceneObject& notificationArea = AddRectangle(*canvas, "Area");
  BuildNotificationArea(notificationArea);
  auto& notificationManager = *notificationArea.Get<NotificationManager>();
  // Joins the texts of the toasts with an alpha above zero, in child order. Each text is followed
  // by a space, hence the trailing space in the expected strings.
  const auto visibleTexts = [&] {
    std::string texts;
    for (const SceneObject* toast : notificationArea.Children())
      if (toast->Get<CanvasGroup>()->Alpha() > 0)
        texts += toast->Get<NotificationController>()->NotificationText->Text() + " ";
    return texts;
  };
  notificationManager.ShowNotificationPermanent(Info, "Loading");
  notificationManager.ShowNotificationPermanent(Warning, "Misplaced");
  notificationManager.ShowNotification(Warning, "Sent");
  const auto screenshot = AsTask(CaptureScreenshot());
  RunCoroutine(screenshot, *RoutineHost);
  // Arrives while the screenshot is under way, so it must be hidden from the photo as well and
  // appear afterwards.
  notificationManager.ShowNotification(Success, "New");
  // "Loading" is permanent but no warning, and "Sent" is a warning but not permanent; only
  // "Misplaced" is both.
  EXPECT_EQ(visibleTexts(), "Misplaced ");
  EXPECT_TRUE(Rig.RunUntil([&] { return screenshot.IsCompleted(); }, 1));
  EXPECT_EQ(visibleTexts(), "Loading Misplaced Sent New ");
  EXPECT_EQ(screenshot.Result().Width, static_cast<int>(ScreenSize().x));
}

}  // namespace
}  // namespace plom
