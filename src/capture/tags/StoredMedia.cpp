#include "StoredMedia.h"

#include "LogManager.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "SoundCapturer.h"

namespace plom {
namespace {

// The body may be too large to be copied between two frames.
RoutineOf<HttpResponsePtr> Ask(std::string url, std::size_t maximumBytes = HttpRequest().MaxResponseBytes) {
  HttpRequest request;
  request.Url = std::move(url);
  request.MaxResponseBytes = maximumBytes;
  for (RetryPause pause;;) {
    const auto call = SendHttp(request);
    co_yield Operation(call);
    const HttpResponse& response = call->Response();
    if (IsSuccessStatus(response.Status)) {
      co_yield HttpResponsePtr(call, &response);
      co_return;
    }
    const auto failure = std::make_exception_ptr(
        UnexpectedStatus(response.Error.empty() ? StatusText(response.Status) : response.Error, response.Status));
    if (IsRefused(failure)) std::rethrow_exception(failure);
    LogManager::GetLogger("StoredMedia")->LogWarningFormat("A stored file is asked for again. {0}", MessageOf(failure));
    co_yield pause.Wait();
  }
}

}  // namespace

RoutineOf<TexturePtr> LoadPhoto(std::string url) {
  const auto asking = AsTask(Ask(std::move(url), MAX_PICTURE_BYTES));
  co_yield asking.Run();
  const auto decoding = RunJob([answer = asking.Result()] { return Texture::Decode(answer->Body); });
  co_yield Operation(decoding);
  co_yield TexturePtr(decoding->Result());
}

RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url) {
  const auto asking = AsTask(Ask(std::move(url)));
  co_yield asking.Run();
  const auto decoding =
      RunJob([answer = asking.Result()] { return std::make_shared<const SoundClip>(DecodeWav(answer->Body)); });
  co_yield Operation(decoding);
  co_yield std::shared_ptr<const SoundClip>(decoding->Result());
}

}  // namespace plom
