#include "BaseApplicationOptionsManager.h"

#include "ApplicationOptionsMerger.h"
#include "ExpectGiven.h"
#include "LogManager.h"

namespace plom {
namespace {

using Companies = std::vector<CompanyPtr>;
using Providers = JsonMap<std::optional<Guid>>;

std::string CompanyKey(const Guid& companyId, const std::string& teamSlug) {
  return Format("{0}_{1}", companyId, teamSlug);
}

const ApplicationOptionsViewModel& OptionsOf(const CompanyViewModel& company) {
  if (!company.ApplicationOptions) throw std::runtime_error(Format("Company ID {0}, havn't options", company.Id));
  return *company.ApplicationOptions;
}

// What the active company prescribes, with the custom providers of every company of the device.
ApplicationOptionsDto CompanySide(const CompanyViewModel& active, const Companies& companies) {
  auto options = ApplicationOptionsDto::MapFromViewModel(OptionsOf(active));
  for (const CompanyPtr& company : companies) {
    const std::string key = CompanyKey(company->Id, company->TeamSlug);
    if (FindIn(options.CustomMapProviders, key))
      throw std::runtime_error("The company and team " + key + " come twice.");
    options.CustomMapProviders.emplace_back(key, OptionsOf(*company).CustomMapProvider);
    options.CustomElevationProviders.emplace_back(key, OptionsOf(*company).CustomElevationProvider);
  }
  return options;
}

// A chosen provider that the company no longer offers gives way to the company's default.
void DropStaleProvider(Providers& chosen, const std::string& key, const JsonMap<std::string>& offered,
                       const std::optional<Guid>& companyDefault) {
  for (auto& [company, provider] : chosen) {
    if (company != key || !provider) continue;
    const bool isOffered = std::any_of(offered.begin(), offered.end(),
                                       [&](const auto& entry) { return Guid::Parse(entry.first) == provider; });
    if (!isOffered) provider = companyDefault;
  }
}

}  // namespace

BaseApplicationOptionsManager::BaseApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                                             std::shared_ptr<IExecutionContext> executionContext)
    : _executionContext(std::move(executionContext)),
      _log(LogManager::GetLogger("ApplicationOptionsManager")),
      _store(std::move(store)) {
  ExpectGiven(_store, "store");
  ExpectGiven(_executionContext, "executionContext");
}

std::string BaseApplicationOptionsManager::ActiveCompanyId() const {
  return CompanyKey(_executionContext->GetProperty<Guid>("ActiveCompanyId"),
                    _executionContext->GetProperty<std::string>("ActiveTeamSlug"));
}

std::optional<Guid> BaseApplicationOptionsManager::ProviderOf(const Providers& providers, std::string_view company) {
  const auto* provider = FindIn(providers, company);
  return provider ? *provider : std::nullopt;
}

Routine BaseApplicationOptionsManager::LoadOptions() {
  Load();
  co_return;
}

Routine BaseApplicationOptionsManager::ReloadOptions() {
  _options.reset();
  Load();
  co_return;
}

void BaseApplicationOptionsManager::Load() {
  CompanyPtr active;
  _executionContext->TryGetProperty("ActiveCompany", active);
  if (!active) throw std::logic_error("Application options can't be run since active company is null");
  if (_options) throw std::logic_error("Options already loaded");
  const auto companies = _executionContext->GetProperty<Companies>("DeviceCompanies");
  const ApplicationOptionsDto companySide = CompanySide(*active, companies);

  ApplicationOptionsDto options = companySide;
  try {
    if (auto stored = _store->Load()) {
      for (const CompanyPtr& company : companies) {
        const std::string key = CompanyKey(company->Id, company->TeamSlug);
        DropStaleProvider(stored->CustomMapProviders, key, company->CustomMapTilesProviders,
                          company->ApplicationOptions->CustomMapProvider);
        DropStaleProvider(stored->CustomElevationProviders, key, company->CustomElevationTilesProviders,
                          company->ApplicationOptions->CustomElevationProvider);
      }
      options = ApplicationOptionsMerger::Merge(companySide, *stored);
    }
  } catch (...) {
    _log->LogException(std::current_exception());
  }
  if (!options.AntennaPositionOffset) options.AntennaPositionOffset = BuiltInOptions().AntennaPositionOffset;
  if (!options.ElevationPole) options.ElevationPole = BuiltInOptions().ElevationPole;

  _options = std::move(options);
  SaveOptions(*_options);
  _previousCompanyId = ActiveCompanyId();
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::GetOptions() const {
  if (!_options) {
    _log->LogError("Options aren't loaded, load options before call, default values are used");
    return ApplicationOptionsViewModel(BuiltInOptions());
  }
  ApplicationOptionsViewModel options(*_options);
  options.CustomMapProvider = ProviderOf(_options->CustomMapProviders, ActiveCompanyId());
  options.CustomElevationProvider = ProviderOf(_options->CustomElevationProviders, ActiveCompanyId());
  return options;
}

std::pair<std::string, std::string> BaseApplicationOptionsManager::GetGnssBridgeInfo() const {
  if (!_options) throw std::logic_error("Options aren't loaded, load options before call");
  return {_options->GnssBridgeId, _options->GnssBridgeName};
}

}  // namespace plom
