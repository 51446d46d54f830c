// The templates that were used last, newest first: at most ten for each company and team.
#pragma once

#include <filesystem>

#include "ExecutionContext.h"
#include "IPersistentStorage.h"
#include "LogManager.h"
#include "Templates.h"

namespace plom {

// Whether both stand for the same layer.
bool AreEquals(const PlacemarkCreationTemplateViewModel& a, const PlacemarkCreationTemplateViewModel& b);

class RecentTemplatesStorage : public IPersistentStorage<TemplatePtr> {
 public:
  static constexpr std::size_t TEMPLATES_PER_COMPANY = 10;

  // A file that cannot be understood is set aside, and the storage starts empty. A missing folder is an
  // std::runtime_error; without a name nothing is kept.
  RecentTemplatesStorage(const std::filesystem::path& path, const std::string& storageName,
                         ExecutionContext& executionContext);

  bool IsStorageNullOrEmpty() const override;
  // None is added where one of the same data source and feature layer stands.
  bool AddToStorage(const TemplatePtr& entry) override;
  bool RemoveFromStorage(const TemplatePtr& entry) override;  // not supported
  bool SaveStorage() override;                                // a failure is logged
  std::vector<TemplatePtr> GetDataFromStorage() const override;

 private:
  std::string CreateCompanySessionId() const;
  void Load();

  const LogPtr _log = LogManager::GetLogger<RecentTemplatesStorage>();
  const Ref<ExecutionContext> _executionContext;
  std::filesystem::path _file;  // empty: nothing is kept
  JsonMap<std::vector<TemplatePtr>> _templates;
};

}  // namespace plom
