/*
 * Uploads files as multipart forms and requests thumbnails. UploadFile and UploadFileAsync post to
 * the same URL and pass their request to an overload of UploadAndGetUrl, which waits for the
 * response and extracts the stored file's URL. GetThumbnailImage instead loads a given image URL
 * with the wanted size added.
 */
#include "MediaApiClient.h"

#include "HttpCoroutineFactory.h"
#include "HttpTaskFactory.h"
#include "Refusal.h"

namespace plom {
namespace {

constexpr double TIMEOUT_UPLOAD_VIDEO = 180;  // seconds without any transferred data
constexpr const char* THUMBNAIL_IMAGE_PARAMETERS = "&width={0}&height={1}";
// The {type} placeholder is filled from the request parameter of the same name, which is the media
// category.
constexpr const char* API_FILE_UPLOAD_URL = "/api/media/{type}";

// Returns the uploaded file's URL from the response. Throws if the URL is empty, as no record could refer to the file.
std::string ParseFileUrl(const std::string& responseBody) {
  std::string url = ParseResponse<std::string>(responseBody);
  if (url.empty()) throw std::runtime_error("The media service returned no address.");
  return url;
}

RoutineOf<std::string> UploadAndGetUrl(RoutineOf<HttpResponsePtr> uploadRequest) {
  const auto uploadTask = AsTask(std::move(uploadRequest));
  co_yield uploadTask.Run();
  co_yield ParseFileUrl(uploadTask.Result()->Body);
}

Async<std::string> UploadAndGetUrl(Async<HttpResponsePtr> uploadRequest) {
  const HttpResponsePtr response = co_await uploadRequest;
  // The status is checked before the body is parsed, so the text of an error response is not taken
  // for a file URL.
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
                                                  const std::string& mediaCategory,
                                                  const std::string& fileContentType) const {
  // The bytes are moved into a shared string, so the request can be passed on without copying a
  // file's content. A caller that moves its bytes in avoids a copy as well.
  return UploadAndGetUrl(
      _client.Send({.Method = "POST",
                    .UrlTemplate = API_FILE_UPLOAD_URL,
                    .Parameters = {{"type", mediaCategory}},
                    .Form = {{.Name = "file",
                              .FileName = fileName,
                              .ContentType = fileContentType,
                              .Content = std::make_shared<const std::string>(std::move(fileBytes))}}}));
}

Async<std::string> MediaApiClient::UploadFileAsync(std::string mediaCategory, std::string fileName,
                                                   std::string filePath, std::string fileBytes, std::string mimeType,
                                                   std::stop_token stop) const {
  // Must be decided before fileBytes is moved into the form below, since a moved-from string no
  // longer tells whether there were bytes. If there are bytes, the path stays empty and the file
  // is not streamed.
  const std::string streamedFilePath = fileBytes.empty() ? filePath : std::string();
  HttpRequest request = _client.Build({.Method = "POST",
                                       .UrlTemplate = API_FILE_UPLOAD_URL,
                                       .Parameters = {{"type", mediaCategory}},
                                       .Form = {{.Name = fileName,
                                                 .FileName = filePath,
                                                 .ContentType = mimeType,
                                                 .Content = std::make_shared<const std::string>(std::move(fileBytes)),
                                                 .FilePath = streamedFilePath}},
                                       .IdleTimeoutSeconds = TIMEOUT_UPLOAD_VIDEO});
  // The stop token goes to the HTTP task, so stopping ends the upload itself.
  return UploadAndGetUrl(
      HttpTaskFactory::CreateAuthorizedHttpTask(std::move(request), _client.SessionProperties(), std::move(stop)));
}

RoutineOf<std::string> MediaApiClient::GetThumbnailImage(const std::string& imageUrl, int iconSizePixels) const {
  HttpRequest request;
  request.MaxResponseBytes = MAX_PICTURE_BYTES;
  // One size serves as width and height: for 64, "&width=64&height=64" is added, so a URL ending
  // in "?id=7" then ends in "?id=7&width=64&height=64".
  request.Url = imageUrl + Format(THUMBNAIL_IMAGE_PARAMETERS, iconSizePixels, iconSizePixels);
  return LoadResponseBody(HttpCoroutineFactory::CreateRestCoroutine(std::move(request), _client.SessionProperties()));
}

}  // namespace plom
