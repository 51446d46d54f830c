#include "StoredMedia.h"

#include "Http.h"
#include "HttpExchange.h"
#include "SoundCapturer.h"

namespace plom {
namespace {

RoutineOf<std::string> LoadFile(std::string url, std::size_t maximumBytes = HttpRequest().MaximumAnswerBytes) {
  HttpRequest request;
  request.Url = std::move(url);
  request.MaximumAnswerBytes = maximumBytes;
  const auto call = SendHttp(std::move(request));
  co_yield Operation(call);
  const HttpResponse& response = call->Response();
  if (!IsSuccessStatus(response.Status))
    throw std::runtime_error(response.Error.empty() ? StatusText(response.Status) : response.Error);
  co_yield std::string(response.Body);
}

}  // namespace

RoutineOf<StoredPhoto> LoadPhoto(std::string url) {
  const auto loading = LoadFile(std::move(url), MOST_PICTURE_BYTES);
  co_yield loading;
  const auto decoding = RunJob([bytes = std::any_cast<const std::string&>(loading.Current())] {
    constexpr std::string_view JPG_START = "\xFF\xD8";
    Image picture = DecodeImage(bytes);
    std::string jpg = bytes.starts_with(JPG_START) ? bytes : EncodeJpg(picture);
    return std::pair(std::move(jpg), std::move(picture));
  });
  co_yield Operation(decoding);
  const auto& [jpg, picture] = decoding->Result();
  StoredPhoto photo{jpg, std::make_shared<Texture>(picture)};
  co_yield std::move(photo);
}

RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url) {
  const auto loading = LoadFile(std::move(url));
  co_yield loading;
  const auto decoding = RunJob([bytes = std::any_cast<const std::string&>(loading.Current())] {
    return std::make_shared<const SoundClip>(DecodeWav(bytes));
  });
  co_yield Operation(decoding);
  co_yield std::shared_ptr<const SoundClip>(decoding->Result());
}

}  // namespace plom
