/*
 * Keeps the list of recordings in memory and mirrors it to a JSON file in the data folder. The
 * constructor reads the file and then tidies up in a fixed order: it corrects moved paths, drops
 * unfinished recordings and deletes files that no entry names. Afterwards, adding or removing an
 * entry changes _captures first and then writes the whole list again. A failed write does not undo
 * the change in memory; it only clears _isListSaved.
 */
#include "RealityCapturePersistentStorage.h"

#include "Files.h"

namespace plom {
namespace {

constexpr const char* BROKEN_LIST_SUFFIX = ".broken";

// Recognise videos and previews of this application by the start of their names, which incomplete files have, too.
bool IsVideoFile(const std::filesystem::path& file) { return file.filename().string().starts_with("film_"); }
bool IsPreviewFile(const std::filesystem::path& file) { return file.filename().string().starts_with("preview_"); }

// The first renamed list gets no number, so its name is exactly the one that DeleteUnlistedFiles
// looks for. If "list.broken" exists, the next one becomes "list.broken2", so an earlier renamed
// list is not overwritten.
std::filesystem::path UnusedPathForBrokenList(const std::filesystem::path& file) {
  const std::string basePath = file.string() + BROKEN_LIST_SUFFIX;
  std::error_code ignoredError;
  int number = 1;
  while (std::filesystem::exists(basePath + (number == 1 ? "" : std::to_string(number)), ignoredError)) ++number;
  return basePath + (number == 1 ? "" : std::to_string(number));
}

}  // namespace

RealityCapturePersistentStorage::RealityCapturePersistentStorage(const std::filesystem::path& folder,
                                                                 const std::string& storageName) {
  // This check is outside the try block, so a missing folder reaches the caller as an exception,
  // while an unreadable list does not.
  if (!std::filesystem::is_directory(folder))
    throw std::runtime_error("Can't load history, directory " + folder.string() + " doesn't exist.");
  _listFile = folder / storageName;
  try {
    // A missing file means an empty list, because RemoveFromStorage deletes the file together with
    // the last entry.
    if (std::filesystem::exists(_listFile)) _captures = FromJson<std::vector<CapturePtr>>(ReadFile(_listFile));
    // Paths must be corrected first. Otherwise recordings in a moved folder would count as
    // unfinished, and DeleteUnlistedFiles would then delete their videos.
    CorrectMovedPaths();
    RemoveUnfinishedRecordings();
    DeleteUnlistedFiles();
  } catch (const std::exception& error) {
    _log->LogErrorFormat(
        "Can't load reality captures from storage, content is broken or has incorrect format. The file is renamed. {0}",
        error.what());
    std::error_code ignoredError;  // a failed rename is not logged
    // _listFile keeps the original name, so the next save starts a new list beside the renamed
    // one.
    std::filesystem::rename(_listFile, UnusedPathForBrokenList(_listFile), ignoredError);
  }
}

// Corrects the paths of all recordings if an update of the application has moved the data folder.
void RealityCapturePersistentStorage::CorrectMovedPaths() {
  for (const CapturePtr& capture : _captures)
    for (std::filesystem::path* file : {&capture->FilePath, &capture->PreviewPath}) {
      const std::filesystem::path movedFile = _listFile.parent_path() / file->filename();
      std::error_code ignoredError;
      // An empty path must be skipped: its movedFile would be the data folder itself, which
      // exists, and the path would be set to that folder.
      if (!file->empty() && !std::filesystem::exists(*file, ignoredError) &&
          std::filesystem::exists(movedFile, ignoredError))
        *file = movedFile;
    }
}

void RealityCapturePersistentStorage::RemoveUnfinishedRecordings() {
  std::erase_if(_captures, [this](const CapturePtr& capture) {
    if (capture->IsComplete()) return false;
    _log->LogWarningFormat("The video {0} was never finished.", capture->FileName());
    // The assignment has the value true, so this both sets the flag and makes erase_if remove the
    // entry.
    return _isVideoLost = true;
  });
}

void RealityCapturePersistentStorage::DeleteUnlistedFiles() {
  std::error_code ignoredError;
  if (std::filesystem::exists(_listFile.string() + BROKEN_LIST_SUFFIX, ignoredError))
    return;  // keeps all files, because the renamed list may contain them
  for (const auto& entry : std::filesystem::directory_iterator(_listFile.parent_path(), ignoredError)) {
    const std::filesystem::path& file = entry.path();
    const bool isListed = std::ranges::any_of(_captures, [&](const CapturePtr& capture) {
      return capture->FilePath.filename() == file.filename() || capture->PreviewPath.filename() == file.filename();
    });
    if (isListed || (!IsVideoFile(file) && !IsPreviewFile(file))) continue;
    // A leftover preview is deleted without setting the flag; only a leftover video counts as a
    // loss.
    _isVideoLost = _isVideoLost || IsVideoFile(file);
    std::filesystem::remove(file, ignoredError);
  }
}

bool RealityCapturePersistentStorage::AddToStorage(const CapturePtr& entry) {
  if (!entry) {
    _log->LogException(std::make_exception_ptr(std::invalid_argument("Entry, which you try to add is null")));
    return false;
  }
  // Ids must be unique, because RemoveFromStorage erases by id and not by pointer.
  if (std::ranges::count(_captures, entry->Id, &RealityCapture::Id) > 0) {
    _log->LogWarningFormat("Storage already contains reality capture with id {0}", entry->Id);
    return false;
  }
  _captures.push_back(entry);
  // The result says only that the entry was added. Whether it also reached the disk is told by
  // IsListSaved.
  SaveStorage();
  return true;
}

bool RealityCapturePersistentStorage::RemoveFromStorage(const CapturePtr& entry) {
  if (!entry) {
    _log->LogException(std::make_exception_ptr(std::invalid_argument("Entry, which you try to remove is null")));
    return false;
  }
  std::erase_if(_captures, [&](const CapturePtr& storedCapture) { return storedCapture->Id == entry->Id; });
  std::error_code error;
  if (_captures.empty())
    _isListSaved = std::filesystem::remove(_listFile, error) || !error;
  else
    SaveStorage();
  return true;
}

std::vector<CapturePtr> RealityCapturePersistentStorage::GetDataFromStorage() const {
  if (_captures.empty()) _log->LogWarning("Storage is null or empty");
  return _captures;
}

bool RealityCapturePersistentStorage::SaveStorage() {
  if (_captures.empty()) {
    _log->LogWarning("Can`t save, because storage is null or empty");
    return false;
  }
  try {
    ReplaceFile(_listFile, ToJson(_captures));
    _isListSaved = true;
  } catch (...) {  // for example, the disk is full
    _log->LogException(std::current_exception());
    _isListSaved = false;
  }
  return _isListSaved;
}

}  // namespace plom
