#include "RealityCapture.h"

#include <ctime>

#include "ThrowIfEmpty.h"

namespace plom {
namespace {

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
  ThrowIfEmpty(FilePath, "filePath");
  ThrowIfEmpty(CompanySlug, "companySlug");
  ThrowIfEmpty(TeamSlug, "teamSlug");
}

bool RealityCapture::IsVideo() const {
  return dynamic_cast<const RealityCaptureVideoCreateViewModel*>(Registration.get()) != nullptr;
}

UtcTime RealityCapture::CreationTime() const {
  std::error_code error;
  const auto written = std::filesystem::last_write_time(FilePath, error);
  if (error) return {};
  return std::chrono::floor<std::chrono::microseconds>(std::chrono::file_clock::to_sys(written));
}

std::uintmax_t RealityCapture::FileSize() const {
  std::error_code error;
  const auto size = std::filesystem::file_size(FilePath, error);
  return error ? 0 : size;
}

bool RealityCapture::IsComplete() const {
  std::error_code error;
  return std::filesystem::exists(FilePath, error) || error;
}

bool RealityCapture::RemoveFile() {
  std::error_code ignored;
  if (FilePath.empty() || !std::filesystem::remove(FilePath, ignored)) return false;
  FilePath.clear();
  if (!PreviewPath.empty()) std::filesystem::remove(PreviewPath, ignored);
  PreviewPath.clear();
  return true;
}

std::string LocalIsoTime(UtcTime time) {
  const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
  std::tm localTime{};
  localtime_r(&seconds, &localTime);
  std::string text = IsoTime(AddSeconds(time, static_cast<double>(localTime.tm_gmtoff)));
  text.pop_back();  // removes the "Z"
  const long minutes = std::abs(localTime.tm_gmtoff) / 60;
  return text + (localTime.tm_gmtoff < 0 ? "-" : "+") + Format("{0:D2}:{1:D2}", minutes / 60, minutes % 60);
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
  capture->MayBeStored = storedCapture.MayBeStored;
  return capture;
}

void JsonConverter<CapturePtr>::Write(JsonWriter& writer, const CapturePtr& capture) {
  const std::string preview = capture->PreviewPath.string();
  const UploadingState state = capture->IsBeingRegistered ? UploadingState::Failed : capture->UploadingState;
  WriteJson(writer,
            StoredCapture{capture->Id, state, capture->Registration, LocalIsoTime(capture->CreationTime()),
                          capture->FilePath.string(), capture->FileSize(), capture->FileName(), capture->CompanySlug,
                          capture->TeamSlug, preview.empty() ? std::nullopt : std::optional(preview),
                          capture->MayBeStored || capture->IsBeingRegistered});
}

}  // namespace plom
