// Manages the current options. Loading them needs an active company. The result depends on the stored options:
// - If they are valid, they are merged with the company's options, and saved.
// - If they are missing or invalid, the company's options are used, and saved.
// - If they cannot be read for another reason, the company's options are used, but not saved, because the stored
//   options may be valid. UpdateOptions() tries to read them again.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "ExecutionContext.h"
#include "IApplicationOptionsStore.h"
#include "ILog.h"
#include "Routine.h"

namespace plom {

class BaseApplicationOptionsManager {
 public:
  virtual ~BaseApplicationOptionsManager() = default;

  bool IsOptionsLoaded() const { return _options.has_value(); }

  // Both routines load the options without waiting, and raise no change events. LoadOptions() throws if the options are
  // already loaded.
  Routine LoadOptions();
  Routine ReloadOptions();

  // Returns the built-in defaults and logs an error if no options are loaded.
  ApplicationOptionsViewModel GetOptions() const;
  std::pair<std::string, std::string> GetGnssBridgeInfo() const;  // the bridge's id and name

  // Changes all options that differ from the current ones, then saves the options once.
  virtual void UpdateOptions(const ApplicationOptionsViewModel& newOptions) = 0;
  // Like UpdateOptions(), but only logs exceptions. So the user can leave a screen even if saving fails.
  void TryUpdateOptions(const ApplicationOptionsViewModel& newOptions);
  // Call this method when another company or team has become active. Raises an event for each custom map or elevation
  // provider that differs from the previous one.
  virtual void CompanySwitched() = 0;

 protected:
  BaseApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                std::shared_ptr<IExecutionContext> executionContext);

  // Throws if the stored options have not been read yet, because saving would overwrite them.
  void SaveOptions(const ApplicationOptionsDto& options);
  bool AreStoredOptionsUnreadable() const { return _temporaryDefaults.has_value(); }
  // Reads the stored options again, and returns them with the user's changes, which are the values in changedOptions
  // that differ from _temporaryDefaults. Throws if the stored options still cannot be read.
  ApplicationOptionsViewModel MergeWithStoredOptions(ApplicationOptionsViewModel changedOptions);
  std::string ActiveCompanyId() const;  // the key of the active company and team in the lists of custom providers
  // Returns the custom provider of this company and team, or std::nullopt if they have none.
  static std::optional<Guid> FindCustomTilesProvider(const JsonMap<std::optional<Guid>>& providers,
                                                     std::string_view companyKey);

  std::optional<ApplicationOptionsDto> _options;
  std::string _previousCompanyId;
  const std::shared_ptr<IExecutionContext> _executionContext;
  const LogPtr _log;

 private:
  void Load();
  // Returns the stored options, merged with those of the company.
  ApplicationOptionsDto ReadStoredOptions() const;
  ApplicationOptionsViewModel ToViewModel(const ApplicationOptionsDto& options) const;

  const std::shared_ptr<IApplicationOptionsStore> _store;
  std::optional<ApplicationOptionsViewModel> _temporaryDefaults;  // only set if the stored options could not be read
};

}  // namespace plom
