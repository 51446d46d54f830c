// Uploads photos, voice messages, videos and scans to the backend, and loads thumbnails of stored images.
#pragma once

#include "RestClient.h"

namespace plom {

class MediaApiClient {
 public:
  MediaApiClient(std::string apiDomain, SessionPtr executionContext);

  // Returns the URL of the stored file. The type is the media category, such as "TagsImage", and the content type is
  // for example "image/jpg".
  RoutineOf<std::string> UploadFile(const std::string& fileName, std::string fileBytes, const std::string& type,
                                    const std::string& fileContentType) const;

  // Like UploadFile, but as an Async operation, for large files. If fileBytes is empty, the file is streamed from
  // filePath.
  Async<std::string> UploadFileAsync(std::string type, std::string fileName, std::string filePath,
                                     std::string fileBytes, std::string mimeType, std::stop_token stop) const;

  // Returns the bytes of a square image. The URL must already have a query.
  RoutineOf<std::string> GetThumbnailImage(const std::string& imageUrl, int iconSizePixels) const;

 private:
  RestClient _client;
};

}  // namespace plom
