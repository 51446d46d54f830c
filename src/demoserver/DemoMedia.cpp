// Stores uploaded files, such as photos and videos, and returns them by their URL.
#include "DemoService.h"

#include <httplib.h>

namespace plom {
namespace {

struct UploadedFile {
  std::string Type;
  std::string Bytes;
};

class MediaService : public DemoService {
 public:
  explicit MediaService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("POST", "/api/media/{}", Identity, &MediaService::StoreUploadedFile);
    AddRoute("GET", "/files/{}/{}", Everyone, &MediaService::GetFile);
  }

 private:
  // Only the first file of a form is stored, under the next number as its id: the third upload
  // gets "3". This works because UploadedFiles never loses an entry; if files were removed, size()
  // + 1 could repeat an id, and emplace would silently keep the old file.
  ServiceResponse StoreUploadedFile(const ApiCall& apiCall) {
    if (apiCall.OriginalRequest.files.empty()) throw HttpError{400, "The upload holds no file."};
    const httplib::MultipartFormData& file = apiCall.OriginalRequest.files.begin()->second;
    const std::string fileId = std::to_string(UploadedFiles.size() + 1);
    UploadedFiles.emplace(fileId, UploadedFile{file.content_type, file.content});
    // Some clients send the complete path.
    const std::string fileName = std::filesystem::path(file.filename).filename().string();
    const std::string fileUrl =
        Format("{0}/files/{1}/{2}", ServerUrl(), fileId, fileName.empty() ? "file" : PercentEncode(fileName));
    // For these two kinds the URL carries itself again as an encoded uri parameter; for all others
    // the plain URL is returned.
    const std::string_view uploadKind = Trim(apiCall.PathArguments[0]);
    const bool hasUriParameter = uploadKind == "QuorvProcess" || uploadKind == "DataSourceFile";
    return JsonResponse(hasUriParameter ? fileUrl + "?uri=" + PercentEncode(fileUrl) : fileUrl);
  }

  // Finds the file by the id alone. The second path argument, the file name, is not compared, so
  // any name leads to the same bytes.
  ServiceResponse GetFile(const ApiCall& apiCall) {
    const auto file = UploadedFiles.find(apiCall.PathArguments[0]);
    if (file == UploadedFiles.end()) throw HttpError{404, "There is no such file."};
    return {200, file->second.Bytes, file->second.Type.empty() ? "application/octet-stream" : file->second.Type};
  }

  // By id. Kept in memory only, for as long as the service exists.
  std::map<std::string, UploadedFile> UploadedFiles;
};

}  // namespace

std::unique_ptr<DemoService> MakeMediaService(DemoOrganisation& organisation) {
  return std::make_unique<MediaService>(organisation);
}

}  // namespace plom
