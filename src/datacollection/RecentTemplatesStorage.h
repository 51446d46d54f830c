// Stores up to ten templates that were used, separately for each company and team. The template that was added last
// comes first.
#pragma once

#include <filesystem>

#include "ExecutionContext.h"
#include "IPersistentStorage.h"
#include "LogManager.h"
#include "Templates.h"

namespace plom {

// True if both templates are for the same feature layer.
bool AreEquals(const PlacemarkCreationTemplateViewModel& a, const PlacemarkCreationTemplateViewModel& b);

class RecentTemplatesStorage : public IPersistentStorage<TemplatePtr> {
 public:
  static constexpr std::size_t TEMPLATES_PER_COMPANY = 10;

  // Loads the file. If its content is invalid, renames the file and starts with an empty storage. Throws
  // std::runtime_error if the folder does not exist. If the name is empty, nothing is stored.
  RecentTemplatesStorage(const std::filesystem::path& path, const std::string& storageName,
                         ExecutionContext& executionContext);

  bool IsStorageNullOrEmpty() const override;
  // Does not add a template if the storage has one for the same feature layer.
  bool AddToStorage(const TemplatePtr& entry) override;
  bool RemoveFromStorage(const TemplatePtr& entry) override;  // not supported: only logs an error
  bool SaveStorage() override;                                // logs an error if writing fails
  std::vector<TemplatePtr> GetDataFromStorage() const override;

 private:
  std::string CreateCompanySessionId() const;
  void Load();

  const LogPtr _log = LogManager::GetLogger<RecentTemplatesStorage>();
  const Ref<ExecutionContext> _executionContext;
  std::filesystem::path _storageFile;                  // empty: nothing is stored
  JsonMap<std::vector<TemplatePtr>> _recentTemplates;  // for each company and team
};

}  // namespace plom
