// One recording of a site, from its making until the organisation has it: a film with the way of the phone, or a
// scanned model.
#pragma once

#include <filesystem>
#include <memory>

#include "RealityCaptures.h"

namespace plom {

enum class UploadingState { None, Queued, InProgress, Canceled, Done, Failed };
PLOM_DESCRIBE_ENUM(UploadingState, None, Queued, InProgress, Canceled, Done, Failed)

struct RealityCapture {
  RealityCapture() = default;  // for the reader of the history
  // An empty path or slug is an std::invalid_argument.
  RealityCapture(std::filesystem::path filePath, RealityCapturePtr registration, std::string companySlug,
                 std::string teamSlug, std::filesystem::path previewPath);

  Guid Id;
  plom::UploadingState UploadingState = plom::UploadingState::None;
  RealityCapturePtr Registration;  // what the organisation is told of it; its file's address comes with the upload
  std::filesystem::path FilePath;  // MP4 or OBJ
  std::string CompanySlug, TeamSlug;
  std::filesystem::path PreviewPath;  // empty: none
  bool IsBeingRegistered = false;     // stored as failed: nobody could tell after a restart how that has ended
  bool MayBeStored = false;           // by the organisation, though no answer told it: the user decides

  bool IsVideo() const;
  std::string FileName() const { return FilePath.filename().string(); }
  UtcTime CreationTime() const;     // of the file; 1970 without one, as the next is 0
  std::uintmax_t FileSize() const;  // bytes
  bool RemoveFile();                // the preview, too; false when there was none
  bool IsComplete() const;          // else its film is still being finished
};

// Shared by the storage, the history and the uploader.
using CapturePtr = std::shared_ptr<RealityCapture>;

// "2024-05-01T12:20:30.5+02:00", as a person at that place reads it.
std::string LocalIsoTime(UtcTime time);

template <>
struct JsonConverter<CapturePtr> {
  static CapturePtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const CapturePtr& capture);
};

}  // namespace plom
