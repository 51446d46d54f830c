// A recording of a site: a video with the phone's positions, or a scanned model. It is on the phone until the server
// has accepted it.
#pragma once

#include <filesystem>
#include <memory>

#include "RealityCaptures.h"

namespace plom {

enum class UploadingState { None, Queued, InProgress, Canceled, Done, Failed };
PLOM_DESCRIBE_ENUM(UploadingState, None, Queued, InProgress, Canceled, Done, Failed)

struct RealityCapture {
  RealityCapture() = default;  // needed to read recordings from JSON
  // Throws std::invalid_argument if filePath or a slug is empty.
  RealityCapture(std::filesystem::path filePath, RealityCapturePtr registration, std::string companySlug,
                 std::string teamSlug, std::filesystem::path previewPath);

  Guid Id;
  plom::UploadingState UploadingState = plom::UploadingState::None;
  RealityCapturePtr Registration;  // sent to the server after the file was uploaded
  std::filesystem::path FilePath;  // MP4 or OBJ
  std::string CompanySlug, TeamSlug;
  std::filesystem::path PreviewPath;  // may be empty
  bool IsBeingRegistered = false;     // the registration awaits a response; saved as Failed with an unknown outcome
  bool MayBeOnServer = false;         // the server may already have the recording: only the user can send it again

  bool IsVideo() const;
  std::string FileName() const { return FilePath.filename().string(); }
  UtcTime CreationTime() const;     // modification time of the file; 1970 if it is missing
  std::uintmax_t FileSize() const;  // in bytes; 0 if the file is missing
  bool RemoveFile();                // deletes the file, then its preview; returns false if there was no file
  bool IsComplete() const;          // false until the video file is finished
};

// The storage, the history and the uploader share one object for each recording.
using CapturePtr = std::shared_ptr<RealityCapture>;

// Returns the local time with its offset from UTC, such as "2024-05-01T12:20:30.5+02:00".
std::string LocalIsoTime(UtcTime time);

template <>
struct JsonConverter<CapturePtr> {
  static CapturePtr Read(const JsonValue& value);
  static void Write(JsonWriter& writer, const CapturePtr& capture);
};

}  // namespace plom
