// Stores the list of all recordings on this phone, of all companies and teams, in a file.
#pragma once

#include "IPersistentStorage.h"
#include "LogManager.h"
#include "RealityCapture.h"

namespace plom {

class RealityCapturePersistentStorage : public IPersistentStorage<CapturePtr> {
 public:
  // Loads the list. Throws std::runtime_error if the folder does not exist.
  // - If the list's file is unreadable, renames it and starts with an empty list.
  // - Otherwise removes recordings whose file is missing, and deletes videos and previews that are not in the list. If
  //   the folder has a renamed list, no file is deleted, because that list may contain these videos.
  RealityCapturePersistentStorage(const std::filesystem::path& folder, const std::string& storageName);

  bool IsStorageNullOrEmpty() const override { return _captures.empty(); }
  bool AddToStorage(const CapturePtr& entry) override;
  bool RemoveFromStorage(const CapturePtr& entry) override;
  bool SaveStorage() override;
  bool IsListSaved() const { return _isListSaved; }  // false if saving has failed: the file is then out of date
  // Returns true if a video was lost because the application ended while recording it. Later calls return false.
  bool TakeVideoLossFlag() { return std::exchange(_isVideoLost, false); }
  std::vector<CapturePtr> GetDataFromStorage() const override;

 private:
  void CorrectMovedPaths();
  void RemoveUnfinishedRecordings();
  void DeleteUnlistedFiles();

  const LogPtr _log = LogManager::GetLogger("RealityCapture");
  std::filesystem::path _listFile;
  std::vector<CapturePtr> _captures;
  bool _isListSaved = true;
  bool _isVideoLost = false;
};

}  // namespace plom
