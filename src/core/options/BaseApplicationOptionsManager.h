// Manages the current options. Loading needs an active company: it merges the stored options with those of the company,
// and saves the result. Invalid stored options are replaced by the company's defaults. If reading fails for another
// reason, the defaults are used, but nothing is saved until UpdateOptions can read the stored options.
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

  // Load the options. Run these routines as tasks, which end in their first step. They raise no change events.
  Routine LoadOptions();
  Routine ReloadOptions();

  // Returns the built-in defaults and logs an error if no options are loaded.
  ApplicationOptionsViewModel GetOptions() const;
  std::pair<std::string, std::string> GetGnssBridgeInfo() const;  // id and name

  // Changes all options that differ, then saves them once.
  virtual void UpdateOptions(const ApplicationOptionsViewModel& newOptions) = 0;
  // Like UpdateOptions(), but exceptions are only logged, so that they do not keep the user from leaving a screen.
  void UpdateOptionsOnLeaving(const ApplicationOptionsViewModel& newOptions);
  // Call it when another company has become active. Raises an event for each custom map or elevation provider that
  // differs from that of the previous company.
  virtual void CompanySwitched() = 0;

 protected:
  BaseApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                std::shared_ptr<IExecutionContext> executionContext);

  // Throws if the stored options could not be read, because they would be overwritten.
  void SaveOptions(const ApplicationOptionsDto& options);
  bool IsStoreUnread() const { return _temporaryDefaults.has_value(); }
  // Tries again to read the stored options. Returns them with the user's changes, which are the values that differ from
  // the temporary defaults.
  ApplicationOptionsViewModel MergeWithStored(ApplicationOptionsViewModel changed);
  std::string ActiveCompanyId() const;  // key for the active company and team in the lists of custom providers
  // Returns the company's provider in this list, or std::nullopt.
  static std::optional<Guid> ProviderOf(const JsonMap<std::optional<Guid>>& providers, std::string_view company);

  std::optional<ApplicationOptionsDto> _options;
  std::string _previousCompanyId;
  const std::shared_ptr<IExecutionContext> _executionContext;
  const LogPtr _log;

 private:
  void Load();
  // Returns the stored options, merged with those of the company.
  ApplicationOptionsDto ReadStoredOptions() const;
  ApplicationOptionsViewModel ViewOf(const ApplicationOptionsDto& options) const;

  const std::shared_ptr<IApplicationOptionsStore> _store;
  std::optional<ApplicationOptionsViewModel> _temporaryDefaults;  // set if the stored options could not be read
};

}  // namespace plom
