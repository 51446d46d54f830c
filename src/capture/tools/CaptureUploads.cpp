#include "CaptureUploads.h"

#include "Clock.h"
#include "Task.h"

namespace plom {
namespace {

constexpr const char *IMAGE_CONTENT_TYPE = "image/jpg", *AUDIO_CONTENT_TYPE = "audio/vnd.wave";

}  // namespace

RoutineOf<std::string> UploadPhoto(const MediaApiClient& mediaClient, std::string jpeg, const std::string& type) {
  const std::string photoFileName = Format("CapturedImage{0}_n.jpg", CurrentClock().FrameStartedAt());
  return mediaClient.UploadFile(photoFileName, std::move(jpeg), type, IMAGE_CONTENT_TYPE);
}

RoutineOf<std::string> UploadVoice(MediaApiClient mediaClient, SoundClip clip, std::string fileName, std::string type) {
  const auto encodeJob = RunJob([clip] { return EncodeWav(clip); });
  co_yield Operation(encodeJob);
  const auto upload = AsTask(mediaClient.UploadFile(fileName, encodeJob->Result(), type, AUDIO_CONTENT_TYPE));
  co_yield upload.Run();
  co_yield upload.Result();
}

}  // namespace plom
