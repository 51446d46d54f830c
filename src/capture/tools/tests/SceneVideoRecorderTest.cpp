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
  std::size_t FilesLeft() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(Phone.System->Folder.Path), {}));
  }
  const VideoFormat Format{.Width = 108, .Height = 192, .FramesPerSecond = 15};
  Ref<SceneVideoRecorder> Film = &SceneObject::Create("Film")->Add<SceneVideoRecorder>();
};

TEST_F(SceneVideoRecorderTest, IsWholeEvenWhenItsScreenHasGone) {
  Film->Start(Format);
  Rig.Wait(1);
  EXPECT_NEAR(static_cast<double>(Phone.TestRecorder->FrameSeconds.size()), 15, 1);  // of 30 that the screen has shown
  std::filesystem::path file;
  Film->Finish([&](const std::filesystem::path& path, const std::string& failure) {
    EXPECT_EQ(failure, "");
    file = path;
  });
  DestroyNow(Ref<SceneObject>(&Film->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(ReadFile(file), "film");
}

TEST_F(SceneVideoRecorderTest, LeavesNoFileBehindThatNobodyGets) {
  Film->Start(Format);
  DestroyNow(Ref<SceneObject>(&Film->Object()));
  Rig.RunFrames(2);
  EXPECT_EQ(FilesLeft(), 0u);

  Phone.TestRecorder->Failure = "The disk is full.";
  Film = &SceneObject::Create("Film")->Add<SceneVideoRecorder>();
  Film->Start(Format);
  std::string failure;
  Film->Finish([&](const std::filesystem::path&, const std::string& text) { failure = text; });
  Rig.RunFrames(2);
  EXPECT_EQ(failure, "The disk is full.");
  EXPECT_EQ(FilesLeft(), 0u);
}

TEST_F(SceneVideoRecorderTest, EndsWholeBeforeTheDiskIsFull) {
  Film->Start(Format);
  Rig.Wait(1);
  Film->MinFreeBytes = std::numeric_limits<std::uintmax_t>::max();
  Rig.RunFrames(2);
  EXPECT_FALSE(Film->IsRunning());
  std::filesystem::path file;
  Film->Finish([&](const std::filesystem::path& path, const std::string&) { file = path; });
  Rig.RunFrames(2);
  EXPECT_EQ(ReadFile(file), "film");
  EXPECT_THROW(Film->Start(Format), std::runtime_error);
}

// The office has to know, too, that the pipes may lie elsewhere.
TEST_F(SceneVideoRecorderTest, OfAllToastsOnlyLastingWarningsGetIntoAPhoto) {
  using enum NotificationType;
  const auto canvas = SceneObject::Create("Notifications");
  canvas->Add<Canvas>();
  SceneObject& area = AddRectangle(*canvas, "Area");
  BuildNotificationArea(area);
  auto& toasts = *area.Get<NotificationManager>();
  const auto seen = [&] {
    std::string texts;
    for (const SceneObject* toast : area.Children())
      if (toast->Get<CanvasGroup>()->Alpha() > 0)
        texts += toast->Get<NotificationController>()->NotificationText->Text() + " ";
    return texts;
  };
  toasts.ShowNotificationPermanent(Info, "Loading");
  toasts.ShowNotificationPermanent(Warning, "Astray");
  toasts.ShowNotification(Warning, "Sent");
  const auto photo = AsTask(CaptureScreenshot());
  RunCoroutine(photo, *Owner);
  toasts.ShowNotification(Success, "New");
  EXPECT_EQ(seen(), "Astray ");
  EXPECT_TRUE(Rig.RunUntil([&] { return photo.IsCompleted(); }, 1));
  EXPECT_EQ(seen(), "Loading Astray Sent New ");
  EXPECT_EQ(photo.Result().Width, static_cast<int>(ScreenSize().x));
}

}  // namespace
}  // namespace plom
