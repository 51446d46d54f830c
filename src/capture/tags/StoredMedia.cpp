#include "StoredMedia.h"

#include "Http.h"
#include "HttpExchange.h"
#include "SoundCapturer.h"

namespace plom {
namespace {

// The answer, once it is there: its body may be too large to be copied between two frames.
std::shared_ptr<HttpCall> Ask(std::string url, std::size_t maximumBytes = HttpRequest().MaximumAnswerBytes) {
  HttpRequest request;
  request.Url = std::move(url);
  request.MaximumAnswerBytes = maximumBytes;
  return SendHttp(std::move(request));
}

const std::string& BodyOf(const HttpCall& call) {
  const HttpResponse& response = call.Response();
  if (!IsSuccessStatus(response.Status))
    throw std::runtime_error(response.Error.empty() ? StatusText(response.Status) : response.Error);
  return response.Body;
}

}  // namespace

RoutineOf<TexturePtr> LoadPhoto(std::string url) {
  const auto call = Ask(std::move(url), MOST_PICTURE_BYTES);
  co_yield Operation(call);
  const auto decoding = RunJob([call] { return Texture::Decode(BodyOf(*call)); });
  co_yield Operation(decoding);
  co_yield TexturePtr(decoding->Result());
}

RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url) {
  const auto call = Ask(std::move(url));
  co_yield Operation(call);
  const auto decoding = RunJob([call] { return std::make_shared<const SoundClip>(DecodeWav(BodyOf(*call))); });
  co_yield Operation(decoding);
  co_yield std::shared_ptr<const SoundClip>(decoding->Result());
}

}  // namespace plom
