#include "SceneVideoRecorder.h"

#include "Camera.h"
#include "Clock.h"
#include "Phone.h"
#include "ScreenPictures.h"
#include "System.h"

namespace plom {

void SceneVideoRecorder::Start(const VideoFormat& format) {
  Discard();
  if (!HasFreeSpace()) throw std::runtime_error("There is not enough free space for a video.");
  const std::string name = FormatTime(CurrentClock().UtcNow(), "'film_'yyyy-MM-dd_HH-mm-ss-fff'.mp4'");
  const std::filesystem::path file = CurrentPhone().System->DataFolder() / name;
  CurrentPhone().VideoRecorder->Start(file, format);
  _videoFile = file;
  _videoFormat = format;
  _frameTexture = Texture::Target(format.Width, format.Height);
  _startSeconds = CurrentClock().FrameSeconds();
  _frameCount = 0;
  _failure.clear();
  _recordingRoutine = StartRoutine(RecordFrames(this));
}

bool SceneVideoRecorder::HasFreeSpace() const {
  std::error_code error;
  const auto disk = std::filesystem::space(CurrentPhone().System->DataFolder(), error);
  return error || disk.available >= MinFreeBytes;
}

Routine SceneVideoRecorder::RecordFrames(SceneVideoRecorder* recorder) {
  const auto drawing = DrawEveryFrame();  // draws each frame, so that the camera image is up to date
  while (recorder->_failure.empty() && recorder->HasFreeSpace()) {
    co_yield EndOfFrame{};
    recorder->AddFrame();
  }
}

void SceneVideoRecorder::AddFrame() {
  const double recordedSeconds = CurrentClock().FrameSeconds() - _startSeconds;
  const auto frameCount = static_cast<std::int64_t>(recordedSeconds * _videoFormat.FramesPerSecond + 0.5) + 1;
  if (frameCount <= _frameCount) return;  // the screen draws more frames than the video needs, or the clock is paused
  _frameCount = frameCount;
  try {
    if (Camera* camera = Camera::Main()) {
      const auto screen = std::exchange(camera->TargetTexture, _frameTexture);
      camera->DrawNow();
      camera->TargetTexture = screen;
    }
    const Image& picture = _frameTexture->Pixels();
    CurrentPhone().VideoRecorder->AddFrame({picture.Width, picture.Height, picture.Rgba}, recordedSeconds);
  } catch (const std::exception& error) {
    _failure = error.what();
  }
}

void SceneVideoRecorder::Finish(FinishedCallback onDone) {
  if (_videoFile.empty()) throw std::logic_error("No video is being recorded.");
  _recordingRoutine.Stop();
  _frameTexture = nullptr;
  CurrentPhone().VideoRecorder->Finish([file = std::exchange(_videoFile, {}),
                                        recordingFailure = std::exchange(_failure, {}),
                                        onDone = std::move(onDone)](const std::string& finishFailure) {
    const std::string& failure = recordingFailure.empty() ? finishFailure : recordingFailure;
    std::error_code ignored;
    if (!failure.empty()) std::filesystem::remove(file, ignored);
    onDone(failure.empty() ? file : std::filesystem::path(), failure);
  });
}

void SceneVideoRecorder::Discard() {
  if (_videoFile.empty()) return;
  Finish([](const std::filesystem::path& file, const std::string&) {
    std::error_code ignored;
    if (!file.empty()) std::filesystem::remove(file, ignored);
  });
}

}  // namespace plom
