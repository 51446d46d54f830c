// The recordings of all companies and teams that wait on the phone, in a file that outlives the run.
#pragma once

#include "IPersistentStorage.h"
#include "LogManager.h"
#include "RealityCapture.h"

namespace plom {

class RealityCapturePersistentStorage : public IPersistentStorage<CapturePtr> {
 public:
  // A file that cannot be read or understood is set aside, and the storage starts empty. A missing folder is an
  // std::runtime_error. What was being made when the application was ended goes: recordings without their film, films
  // and previews without their recording.
  RealityCapturePersistentStorage(const std::filesystem::path& folder, const std::string& storageName);

  bool IsStorageNullOrEmpty() const override { return _captures.empty(); }
  bool AddToStorage(const CapturePtr& entry) override;
  bool RemoveFromStorage(const CapturePtr& entry) override;
  bool SaveStorage() override;
  bool IsSaved() const { return _isWritten; }  // as it is now
  // Whether a film was lost with the end of the run before. True once: its user is told.
  bool TakeVideoLossFlag() { return std::exchange(_isFilmLost, false); }
  std::vector<CapturePtr> GetDataFromStorage() const override;

 private:
  void FindMovedFiles();
  void RemoveUnfinished();
  void RemoveLeftovers();

  const LogPtr _log = LogManager::GetLogger("RealityCapture");
  std::filesystem::path _file;
  std::vector<CapturePtr> _captures;
  bool _isWritten = true;
  bool _isFilmLost = false;
};

}  // namespace plom
