// Stores photos, recordings and captures on the backend, and fetches small images of pictures stored there.
#pragma once

#include "RestClient.h"

namespace plom {

class MediaApiClient {
 public:
  MediaApiClient(std::string apiDomain, SessionPtr executionContext);

  // The stored file's address. The type is the media category, such as "TagsImage" with "image/jpg".
  RoutineOf<std::string> UploadFile(const std::string& fileName, std::string fileBytes, const std::string& type,
                                    const std::string& fileContentType) const;

  // The same beside the frame loop, for large files: without bytes the file is read from its path while it is sent.
  Async<std::string> UploadFileAsync(std::string type, std::string fileName, std::string filePath,
                                     std::string fileBytes, std::string mimeType, std::stop_token stop) const;

  // The bytes of a square image. The address must already have a query.
  RoutineOf<std::string> GetThumbnailImage(const std::string& imageUrl, int iconSizePixels) const;

 private:
  RestClient _client;
};

}  // namespace plom
