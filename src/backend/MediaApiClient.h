// Uploads photos, voice messages, videos and scans to the backend, and loads thumbnails of stored images.
#pragma once

#include "RestClient.h"

namespace plom {

class MediaApiClient {
 public:
  MediaApiClient(std::string apiDomain, SessionPtr executionContext);

  // Returns the URL of the stored file. The media category is for example "TagsImage", and the content type
  // "image/jpg".
  RoutineOf<std::string> UploadFile(const std::string& fileName, std::string fileBytes,
                                    const std::string& mediaCategory, const std::string& fileContentType) const;

  // Like UploadFile, but as an Async operation, for large files. If fileBytes is empty, the file is streamed from
  // filePath.
  Async<std::string> UploadFileAsync(std::string mediaCategory, std::string fileName, std::string filePath,
                                     std::string fileBytes, std::string mimeType, std::stop_token stop) const;

  // Returns the bytes of a square image. The URL must already have a query, to which the image size is added.
  RoutineOf<std::string> GetThumbnailImage(const std::string& imageUrl, int iconSizePixels) const;

 private:
  RestClient _client;
};

}  // namespace plom
