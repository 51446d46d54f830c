/*
 * Downloads stored files and turns them into a texture or a sound clip. Both loaders wait for the
 * download, decode the response in a job, and yield the decoded object last. Failed downloads are
 * repeated after a pause, unless the request was refused.
 */
#include "StoredMedia.h"

#include "LogManager.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "SoundCapturer.h"

namespace plom {
namespace {

// Downloads a file. Yields a pointer to the response, because copying a large file would delay the frame.
RoutineOf<HttpResponsePtr> DownloadWithRetries(std::string url, std::size_t maxBytes = HttpRequest().MaxResponseBytes) {
  HttpRequest request;
  request.Url = std::move(url);
  request.MaxResponseBytes = maxBytes;
  // One RetryPause serves all attempts, so it must be created outside the loop body.
  for (RetryPause retryPause;;) {
    const auto httpCall = SendHttp(request);
    co_yield Operation(httpCall);
    const HttpResponse& response = httpCall->Response();
    if (IsSuccessStatus(response.Status)) {
      // The pointer shares the ownership of the call, which keeps the response alive inside it.
      co_yield HttpResponsePtr(httpCall, &response);
      co_return;
    }
    const auto failure = std::make_exception_ptr(
        UnexpectedStatus(response.Error.empty() ? StatusText(response.Status) : response.Error, response.Status));
    // A refusal leaves the loop as an exception. Other failures are logged and tried again.
    if (IsRequestRefused(failure)) std::rethrow_exception(failure);
    LogManager::GetLogger("StoredMedia")
        ->LogWarningFormat("Retrying the download of a stored file. {0}", MessageOf(failure));
    co_yield retryPause.Wait();
  }
}

}  // namespace

RoutineOf<TexturePtr> LoadPhoto(std::string url) {
  const auto downloadTask = AsTask(DownloadWithRetries(std::move(url), MAX_PICTURE_BYTES));
  co_yield downloadTask.Run();
  const auto decodeJob = RunJob([response = downloadTask.Result()] { return Texture::Decode(response->Body); });
  co_yield Operation(decodeJob);
  co_yield TexturePtr(decodeJob->Result());
}

RoutineOf<std::shared_ptr<const SoundClip>> LoadRecording(std::string url) {
  const auto downloadTask = AsTask(DownloadWithRetries(std::move(url)));
  co_yield downloadTask.Run();
  const auto decodeJob = RunJob(
      [response = downloadTask.Result()] { return std::make_shared<const SoundClip>(DecodeWav(response->Body)); });
  co_yield Operation(decodeJob);
  co_yield std::shared_ptr<const SoundClip>(decodeJob->Result());
}

}  // namespace plom
