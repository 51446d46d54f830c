// The recordings of all companies and teams that wait on the phone, in a file that outlives the run.
#pragma once

#include "IPersistentStorage.h"
#include "LogManager.h"
#include "RealityCapture.h"

namespace plom {

class RealityCapturePersistentStorage : public IPersistentStorage<CapturePtr> {
 public:
  // A file that cannot be understood is set aside, and the storage starts empty. A missing folder is an
  // std::runtime_error. Films and previews in the folder that are of no recording go: the application was ended while
  // they were made, and nobody knows where that was.
  RealityCapturePersistentStorage(const std::filesystem::path& folder, const std::string& storageName);

  bool IsStorageNullOrEmpty() const override { return _captures.empty(); }
  bool AddToStorage(const CapturePtr& entry) override;
  bool RemoveFromStorage(const CapturePtr& entry) override;
  bool SaveStorage() override;
  std::vector<CapturePtr> GetDataFromStorage() const override;

 private:
  void FindMovedFiles();
  void RemoveLeftovers() const;

  const LogPtr _log = LogManager::GetLogger("RealityCapture");
  std::filesystem::path _file;
  std::vector<CapturePtr> _captures;
};

}  // namespace plom
