#include "CaptureUploads.h"

#include "Clock.h"
#include "Task.h"

namespace plom {
namespace {

constexpr const char *IMAGE_CONTENT_TYPE = "image/jpg", *AUDIO_CONTENT_TYPE = "audio/vnd.wave";

}  // namespace

RoutineOf<std::string> UploadPhoto(const MediaApiClient& media, std::string jpeg, const std::string& type) {
  const std::string name = Format("CapturedImage{0}_n.jpg", CurrentClock().FrameSeconds());
  return media.UploadFile(name, std::move(jpeg), type, IMAGE_CONTENT_TYPE);
}

RoutineOf<std::string> UploadVoice(MediaApiClient media, SoundClip clip, std::string fileName, std::string type) {
  const auto encoding = RunJob([clip] { return EncodeWav(clip); });
  co_yield Operation(encoding);
  const auto uploading = AsTask(media.UploadFile(fileName, encoding->Result(), type, AUDIO_CONTENT_TYPE));
  co_yield uploading.Run();
  co_yield uploading.Result();
}

}  // namespace plom
