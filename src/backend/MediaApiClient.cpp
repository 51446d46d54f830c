#include "MediaApiClient.h"

#include "HttpCoroutineFactory.h"
#include "HttpTaskFactory.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr double TIMEOUT_UPLOAD_VIDEO = 180;  // seconds without any transferred data
constexpr const char* THUMBNAIL_IMAGE_PARAMETERS = "&width={0}&height={1}";
constexpr const char* API_FILE_UPLOAD_URL = "/api/media/{type}";

// Returns the URL of the uploaded file. Throws if it is missing, as no record could refer to the file.
std::string ParseFileUrl(const std::string& responseBody) {
  std::string url = ParseResponse<std::string>(responseBody);
  if (url.empty()) throw std::runtime_error("The media service returned no address.");
  return url;
}

RoutineOf<std::string> GetFileUrl(RoutineOf<HttpResponsePtr> uploading) {
  const auto task = AsTask(std::move(uploading));
  co_yield task.Run();
  co_yield ParseFileUrl(task.Result()->Body);
}

Async<std::string> GetFileUrl(Async<HttpResponsePtr> uploading) {
  const HttpResponsePtr response = co_await uploading;
  if (!IsSuccessStatus(response->Status))
    throw UnexpectedStatus(
        Format("Unable to reality capture video. Response: {0} {1}", response->Status, StatusText(response->Status)),
        response->Status);
  co_return ParseFileUrl(response->Body);
}

}  // namespace

MediaApiClient::MediaApiClient(std::string apiDomain, SessionPtr executionContext)
    : _client(std::move(apiDomain), std::move(executionContext)) {}

RoutineOf<std::string> MediaApiClient::UploadFile(const std::string& fileName, std::string fileBytes,
                                                  const std::string& type, const std::string& fileContentType) const {
  return GetFileUrl(_client.Send({.Method = "POST",
                                  .Resource = API_FILE_UPLOAD_URL,
                                  .Parameters = {{"type", type}},
                                  .Form = {{.Name = "file",
                                            .FileName = fileName,
                                            .ContentType = fileContentType,
                                            .Content = std::make_shared<const std::string>(std::move(fileBytes))}}}));
}

Async<std::string> MediaApiClient::UploadFileAsync(std::string type, std::string fileName, std::string filePath,
                                                   std::string fileBytes, std::string mimeType,
                                                   std::stop_token stop) const {
  const std::string streamedPath = fileBytes.empty() ? filePath : std::string();
  HttpRequest request = _client.Build({.Method = "POST",
                                       .Resource = API_FILE_UPLOAD_URL,
                                       .Parameters = {{"type", type}},
                                       .Form = {{.Name = fileName,
                                                 .FileName = filePath,
                                                 .ContentType = mimeType,
                                                 .Content = std::make_shared<const std::string>(std::move(fileBytes)),
                                                 .FilePath = streamedPath}},
                                       .IdleTimeoutSeconds = TIMEOUT_UPLOAD_VIDEO});
  return GetFileUrl(HttpTaskFactory::CreateAuthorizedHttpTask(std::move(request), _client.Session(), std::move(stop)));
}

RoutineOf<std::string> MediaApiClient::GetThumbnailImage(const std::string& imageUrl, int iconSizePixels) const {
  HttpRequest request;
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  request.Url = imageUrl + Format(THUMBNAIL_IMAGE_PARAMETERS, iconSizePixels, iconSizePixels);
  return BytesOf(HttpCoroutineFactory::CreateRestCoroutine(std::move(request), _client.Session()));
}

}  // namespace plom
