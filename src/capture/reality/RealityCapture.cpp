/*
 * Describes one recording, answers questions about its file, and turns it into JSON and back. The
 * time and size of the file are read from the disk at each call and are not cached. For JSON, a
 * recording passes through StoredCapture. A registration that still awaits its response is saved
 * as failed, with a note that the server may have the recording.
 */
#include "RealityCapture.h"

#include <ctime>

#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// MayBeStored carries MayBeOnServer, and RealityCaptureBaseCreateViewModel carries Registration.
// Read() and Write() translate between the names, so a new member that must be restored needs a
// place in both of them and in the description below.
struct StoredCapture {
  plom::Guid Id;
  plom::UploadingState UploadingState{};
  RealityCapturePtr RealityCaptureBaseCreateViewModel;
  // The application does not read CreationTime, FileSize and FileName. They only help people who open the file.
  std::string CreationTime;
  std::string FilePath;
  std::uint64_t FileSize = 0;
  std::string FileName;
  std::string CompanySlug;
  std::string TeamSlug;
  std::optional<std::string> PreviewPath;
  bool MayBeStored = false;
};
PLOM_DESCRIBE(StoredCapture, Id, UploadingState, RealityCaptureBaseCreateViewModel, CreationTime, FilePath, FileSize,
              FileName, CompanySlug, TeamSlug, PreviewPath, MayBeStored)

}  // namespace

RealityCapture::RealityCapture(std::filesystem::path filePath, RealityCapturePtr registration, std::string companySlug,
                               std::string teamSlug, std::filesystem::path previewPath)
    : Id(Guid::New()),
      Registration(std::move(registration)),
      FilePath(std::move(filePath)),
      CompanySlug(std::move(companySlug)),
      TeamSlug(std::move(teamSlug)),
      PreviewPath(std::move(previewPath)) {
  // The checks look at the members, because the parameters have already been moved from.
  ThrowIfEmpty(FilePath, "filePath");
  ThrowIfEmpty(CompanySlug, "companySlug");
  ThrowIfEmpty(TeamSlug, "teamSlug");
}

bool RealityCapture::IsVideo() const {
  return dynamic_cast<const RealityCaptureVideoCreateViewModel*>(Registration.get()) != nullptr;
}

UtcTime RealityCapture::CreationTime() const {
  std::error_code error;
  const auto modifiedAt = std::filesystem::last_write_time(FilePath, error);
  if (error) return {};
  return std::chrono::floor<std::chrono::microseconds>(std::chrono::file_clock::to_sys(modifiedAt));
}

std::uintmax_t RealityCapture::FileSize() const {
  std::error_code error;
  const auto fileSize = std::filesystem::file_size(FilePath, error);
  // file_size() reports a failure as the largest possible number, which must not reach the callers
  // as a size.
  return error ? 0 : fileSize;
}

bool RealityCapture::IsComplete() const {
  std::error_code error;
  // A missing file is not an error for exists(), so only a file that is known to be missing gives
  // false.
  return std::filesystem::exists(FilePath, error) || error;
}

bool RealityCapture::RemoveFile() {
  std::error_code ignoredError;
  // If the file cannot be deleted, both paths and the preview stay as they are, so a later call
  // can try again. After a success the path is empty, and a second call returns false.
  if (FilePath.empty() || !std::filesystem::remove(FilePath, ignoredError)) return false;
  FilePath.clear();
  if (!PreviewPath.empty()) std::filesystem::remove(PreviewPath, ignoredError);
  PreviewPath.clear();
  return true;
}

std::string LocalIsoTime(UtcTime time) {
  const std::time_t secondsSinceEpoch = std::chrono::system_clock::to_time_t(time);
  std::tm localTime{};
  localtime_r(&secondsSinceEpoch, &localTime);
  // Shifts the time by the offset and formats it as if it were UTC. An offset of -12600 seconds
  // gives 210 minutes and so "-03:30"; the sign is added separately, because the minutes are
  // computed from the absolute value.
  std::string isoTime = FormatIsoTime(AddSeconds(time, static_cast<double>(localTime.tm_gmtoff)));
  isoTime.pop_back();  // removes the "Z"
  const long offsetMinutes = std::abs(localTime.tm_gmtoff) / 60;
  return isoTime + (localTime.tm_gmtoff < 0 ? "-" : "+") +
         Format("{0:D2}:{1:D2}", offsetMinutes / 60, offsetMinutes % 60);
}

CapturePtr JsonConverter<CapturePtr>::Read(const JsonValue& value) {
  auto storedCapture = value.As<StoredCapture>();
  if (!storedCapture.RealityCaptureBaseCreateViewModel) throw JsonError("the recording has no description.");
  auto capture = std::make_shared<RealityCapture>();
  capture->Id = storedCapture.Id;
  capture->UploadingState = storedCapture.UploadingState;
  capture->Registration = std::move(storedCapture.RealityCaptureBaseCreateViewModel);
  capture->FilePath = storedCapture.FilePath;
  capture->CompanySlug = storedCapture.CompanySlug;
  capture->TeamSlug = storedCapture.TeamSlug;
  capture->PreviewPath = storedCapture.PreviewPath.value_or("");
  capture->MayBeOnServer = storedCapture.MayBeStored;
  return capture;
}

void JsonConverter<CapturePtr>::Write(JsonWriter& writer, const CapturePtr& capture) {
  const std::string previewPath = capture->PreviewPath.string();
  const UploadingState savedState = capture->IsBeingRegistered ? UploadingState::Failed : capture->UploadingState;
  WriteJson(writer,
            StoredCapture{capture->Id, savedState, capture->Registration, LocalIsoTime(capture->CreationTime()),
                          capture->FilePath.string(), capture->FileSize(), capture->FileName(), capture->CompanySlug,
                          capture->TeamSlug, previewPath.empty() ? std::nullopt : std::optional(previewPath),
                          capture->MayBeOnServer || capture->IsBeingRegistered});
}

}  // namespace plom
