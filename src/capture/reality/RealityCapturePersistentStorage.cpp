#include "RealityCapturePersistentStorage.h"

#include "Files.h"

namespace plom {

RealityCapturePersistentStorage::RealityCapturePersistentStorage(const std::filesystem::path& folder,
                                                                 const std::string& storageName) {
  if (!std::filesystem::is_directory(folder))
    throw std::runtime_error("Can't load history, directory " + folder.string() + " doesn't exist.");
  _file = folder / storageName;
  if (!std::filesystem::exists(_file)) return;
  try {
    _captures = FromJson<std::vector<CapturePtr>>(ReadFile(_file));
  } catch (const JsonError& error) {
    _log->LogErrorFormat(
        "Can't load reality captures from storage, content is broken or has incorrect format. It is set aside. {0}",
        error.what());
    std::error_code ignored;  // the broken content is what matters
    std::filesystem::rename(_file, _file.string() + ".broken", ignored);
  }
}

bool RealityCapturePersistentStorage::AddToStorage(const CapturePtr& entry) {
  if (!entry) {
    _log->LogException(std::make_exception_ptr(std::invalid_argument("Entry, which you try to add is null")));
    return false;
  }
  if (std::ranges::count(_captures, entry->Id, &RealityCapture::Id) > 0) {
    _log->LogWarningFormat("Storage already contains reality capture with id {0}", entry->Id);
    return false;
  }
  _captures.push_back(entry);
  SaveStorage();
  return true;
}

bool RealityCapturePersistentStorage::RemoveFromStorage(const CapturePtr& entry) {
  if (!entry) {
    _log->LogException(std::make_exception_ptr(std::invalid_argument("Entry, which you try to remove is null")));
    return false;
  }
  std::erase_if(_captures, [&](const CapturePtr& stored) { return stored->Id == entry->Id; });
  std::error_code ignored;
  if (_captures.empty())
    std::filesystem::remove(_file, ignored);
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
    ReplaceFile(_file, ToJson(_captures));
    return true;
  } catch (...) {  // a full disk: the next change tries again
    _log->LogException(std::current_exception());
    return false;
  }
}

}  // namespace plom
