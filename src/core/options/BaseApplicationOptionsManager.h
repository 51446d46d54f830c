// The current options: loaded when a company is active, merged with that company's defaults, and saved at once.
// Where the store cannot be read for the moment, the defaults hold and nothing is saved; the next change reads first.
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

  // Both end in their first step; run them as a task. They raise no change events.
  Routine LoadOptions();
  Routine ReloadOptions();

  // Before loading: the built-in defaults, and an error in the log.
  ApplicationOptionsViewModel GetOptions() const;
  std::pair<std::string, std::string> GetGnssBridgeInfo() const;  // id and name

  // Applies an edited record member by member, then saves once.
  virtual void UpdateOptions(const ApplicationOptionsViewModel& newOptions) = 0;
  // For a screen that ends with it: a failure is logged and holds nobody there.
  void UpdateOptionsOnLeaving(const ApplicationOptionsViewModel& newOptions);
  // Announces the custom providers that differ between the company of the last load or switch and the active one.
  virtual void CompanySwitched() = 0;

 protected:
  BaseApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                std::shared_ptr<IExecutionContext> executionContext);

  // Throws while the store has not been read: what it holds would be lost.
  void SaveOptions(const ApplicationOptionsDto& options);
  bool IsStoreUnread() const { return _standIns.has_value(); }
  // Reads what the load could not. The record comes back with the stored values where it still has the stand-ins'.
  ApplicationOptionsViewModel MergeWithStored(ApplicationOptionsViewModel changed);
  std::string ActiveCompanyId() const;  // the key of the active company and team
  // What is chosen under that key, or none.
  static std::optional<Guid> ProviderOf(const JsonMap<std::optional<Guid>>& providers, std::string_view company);

  std::optional<ApplicationOptionsDto> _options;
  std::string _previousCompanyId;
  const std::shared_ptr<IExecutionContext> _executionContext;
  const LogPtr _log;

 private:
  void Load();
  // The company's side merged with what is stored.
  ApplicationOptionsDto ReadStored() const;
  ApplicationOptionsViewModel ViewOf(const ApplicationOptionsDto& options) const;

  const std::shared_ptr<IApplicationOptionsStore> _store;
  std::optional<ApplicationOptionsViewModel> _standIns;  // the defaults that hold while the store has not been read
};

}  // namespace plom
