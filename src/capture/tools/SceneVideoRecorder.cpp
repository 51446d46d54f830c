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
  const std::string fileName = FormatTime(CurrentClock().UtcNow(), "'film_'yyyy-MM-dd_HH-mm-ss-fff'.mp4'");
  const std::filesystem::path file = CurrentPhone().System->DataFolder() / fileName;
  CurrentPhone().VideoRecorder->Start(file, format);
  _videoFile = file;
  _videoFormat = format;
  _frameTexture = Texture::CreateTarget(format.Width, format.Height);
  _startedAt = CurrentClock().FrameStartedAt();
  _dueFrameCount = 0;
  _recordingFailure.clear();
  _recordingRoutine = StartRoutine(RecordFrames(this));
}

bool SceneVideoRecorder::HasFreeSpace() const {
  std::error_code error;
  const auto diskSpace = std::filesystem::space(CurrentPhone().System->DataFolder(), error);
  return error || diskSpace.available >= MinFreeBytes;
}

Routine SceneVideoRecorder::RecordFrames(SceneVideoRecorder* recorder) {
  const auto continuousDrawingToken = RequestDrawing();  // draws each frame, so that the camera image is up to date
  while (recorder->_recordingFailure.empty() && recorder->HasFreeSpace()) {
    co_yield EndOfFrame{};
    recorder->AddFrame();
  }
}

void SceneVideoRecorder::AddFrame() {
  const double recordedSeconds = CurrentClock().FrameStartedAt() - _startedAt;
  const auto newDueFrameCount = static_cast<std::int64_t>(recordedSeconds * _videoFormat.FramesPerSecond + 0.5) + 1;
  // Skips this frame if the screen draws more frames than the video needs, or if the clock is paused.
  if (newDueFrameCount <= _dueFrameCount) return;
  _dueFrameCount = newDueFrameCount;
  try {
    if (Camera* camera = Camera::Main()) {
      const auto originalTargetTexture = std::exchange(camera->TargetTexture, _frameTexture);
      camera->DrawNow();
      camera->TargetTexture = originalTargetTexture;
    }
    const Image& frameImage = _frameTexture->Pixels();
    CurrentPhone().VideoRecorder->AddFrame({frameImage.Width, frameImage.Height, frameImage.Rgba}, recordedSeconds);
  } catch (const std::exception& error) {
    _recordingFailure = error.what();
  }
}

void SceneVideoRecorder::Finish(FinishedCallback onDone) {
  if (_videoFile.empty()) throw std::logic_error("No video is being recorded.");
  _recordingRoutine.Stop();
  _frameTexture = nullptr;
  CurrentPhone().VideoRecorder->Finish([file = std::exchange(_videoFile, {}),
                                        recordingFailure = std::exchange(_recordingFailure, {}),
                                        onDone = std::move(onDone)](const std::string& finishFailure) {
    const std::string& failure = recordingFailure.empty() ? finishFailure : recordingFailure;
    std::error_code ignoredError;
    if (!failure.empty()) std::filesystem::remove(file, ignoredError);
    onDone(failure.empty() ? file : std::filesystem::path(), failure);
  });
}

void SceneVideoRecorder::Discard() {
  if (_videoFile.empty()) return;
  Finish([](const std::filesystem::path& file, const std::string&) {
    std::error_code ignoredError;
    if (!file.empty()) std::filesystem::remove(file, ignoredError);
  });
}

}  // namespace plom
