#include "SceneVideoRecorder.h"

#include "Camera.h"
#include "Clock.h"
#include "Phone.h"
#include "ScreenPictures.h"
#include "System.h"

namespace plom {

void SceneVideoRecorder::Start(const VideoFormat& format) {
  Discard();
  if (!HasFreeSpace()) throw std::runtime_error("The phone has no room for a film.");
  const std::string name = FormatTime(CurrentClock().UtcNow(), "'film_'yyyy-MM-dd_HH-mm-ss-fff'.mp4'");
  const std::filesystem::path file = CurrentPhone().System->DataFolder() / name;
  CurrentPhone().VideoRecorder->Start(file, format);
  _file = file;
  _format = format;
  _picture = Texture::Target(format.Width, format.Height);
  _start = CurrentClock().FrameSeconds();
  _frames = 0;
  _failure.clear();
  _filming = StartRoutine(Film(this));
}

bool SceneVideoRecorder::HasFreeSpace() const {
  std::error_code unknown;
  const auto disk = std::filesystem::space(CurrentPhone().System->DataFolder(), unknown);
  return unknown || disk.available >= MinFreeBytes;
}

Routine SceneVideoRecorder::Film(SceneVideoRecorder* film) {
  const auto drawing = DrawEveryFrame();  // the phone's picture is of this frame, then
  while (film->_failure.empty() && film->HasFreeSpace()) {
    co_yield EndOfFrame{};
    film->AddFrame();
  }
}

void SceneVideoRecorder::AddFrame() {
  const double seconds = CurrentClock().FrameSeconds() - _start;
  const auto frames = static_cast<std::int64_t>(seconds * _format.FramesPerSecond + 0.5) + 1;
  if (frames <= _frames) return;  // the screen is faster than the film, or time stands still
  _frames = frames;
  try {
    if (Camera* camera = Camera::Main()) {
      const auto screen = std::exchange(camera->TargetTexture, _picture);
      camera->DrawNow();
      camera->TargetTexture = screen;
    }
    const Image& picture = _picture->Pixels();
    CurrentPhone().VideoRecorder->AddFrame({picture.Width, picture.Height, picture.Rgba}, seconds);
  } catch (const std::exception& error) {
    _failure = error.what();
  }
}

void SceneVideoRecorder::Finish(Finished onDone) {
  if (_file.empty()) throw std::logic_error("No film is running.");
  _filming.Stop();
  _picture = nullptr;
  CurrentPhone().VideoRecorder->Finish([file = std::exchange(_file, {}), earlier = std::exchange(_failure, {}),
                                        onDone = std::move(onDone)](const std::string& atTheEnd) {
    const std::string& failure = earlier.empty() ? atTheEnd : earlier;
    std::error_code ignored;
    if (!failure.empty()) std::filesystem::remove(file, ignored);
    onDone(failure.empty() ? file : std::filesystem::path(), failure);
  });
}

void SceneVideoRecorder::Discard() {
  if (_file.empty()) return;
  Finish([](const std::filesystem::path& file, const std::string&) {
    std::error_code ignored;
    if (!file.empty()) std::filesystem::remove(file, ignored);
  });
}

}  // namespace plom
