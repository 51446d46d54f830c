#include "BaseApplicationOptionsManager.h"

#include "ApplicationOptionsManager.h"
#include "ApplicationOptionsMerger.h"
#include "Localisation.h"
#include "LogManager.h"
#include "ThrowIfEmpty.h"

namespace plom {
namespace {

using Companies = std::vector<CompanyPtr>;
using Providers = JsonMap<std::optional<Guid>>;

std::string CompanyKey(const Guid& companyId, const std::string& teamSlug) {
  return Format("{0}_{1}", companyId, teamSlug);
}

// Returns the company's options, or the built-in ones if it has none.
const ApplicationOptionsViewModel& OptionsOf(const CompanyViewModel& company) {
  static const ApplicationOptionsViewModel BUILT_IN(BuiltInOptions());
  return company.ApplicationOptions ? *company.ApplicationOptions : BUILT_IN;
}

// Returns the language of the application's texts.
Language ApplicationLanguage() {
  for (const auto& entry : EnumEntries<Language>())
    if (LanguageCode(entry.Value) == CurrentLanguage()) return entry.Value;
  return BuiltInOptions().Language;
}

// Returns the active company's options, with the custom providers of all companies of this device.
ApplicationOptionsDto CompanyDefaults(const CompanyViewModel& active, const Companies& companies) {
  auto options = ApplicationOptionsDto::MapFromViewModel(OptionsOf(active));
  // If the company has the built-in language, it has not chosen one. Then the application's language stays.
  if (options.Language == BuiltInOptions().Language) options.Language = ApplicationLanguage();
  for (const CompanyPtr& company : companies) {
    const std::string key = CompanyKey(company->Id, company->TeamSlug);
    if (FindIn(options.CustomMapProviders, key))
      throw std::runtime_error("The company and team " + key + " occur twice.");
    options.CustomMapProviders.emplace_back(key, OptionsOf(*company).CustomMapProvider);
    options.CustomElevationProviders.emplace_back(key, OptionsOf(*company).CustomElevationProvider);
  }
  return options;
}

// If the company no longer offers the chosen provider, replaces it by the company's default.
void ReplaceStaleProvider(Providers& chosenProviders, const std::string& key,
                          const JsonMap<std::string>& offeredProviders, const std::optional<Guid>& companyDefault) {
  for (auto& [company, provider] : chosenProviders) {
    if (company != key || !provider) continue;
    const bool isOffered = std::any_of(offeredProviders.begin(), offeredProviders.end(),
                                       [&](const auto& entry) { return Guid::Parse(entry.first) == provider; });
    if (!isOffered) provider = companyDefault;
  }
}

CompanyPtr ActiveCompany(const IExecutionContext& context) {
  CompanyPtr activeCompany;
  context.TryGetProperty("ActiveCompany", activeCompany);
  if (!activeCompany) throw std::logic_error("Application options can't be run since active company is null");
  return activeCompany;
}

Companies DeviceCompanies(const IExecutionContext& context) {
  return context.GetProperty<Companies>("DeviceCompanies");
}

// Sets missing values, because other code relies on them.
void CompleteOptions(ApplicationOptionsDto& options) {
  if (!options.AntennaPositionOffset) options.AntennaPositionOffset = BuiltInOptions().AntennaPositionOffset;
  if (!options.ElevationPole) options.ElevationPole = BuiltInOptions().ElevationPole;
}

}  // namespace

BaseApplicationOptionsManager::BaseApplicationOptionsManager(std::shared_ptr<IApplicationOptionsStore> store,
                                                             std::shared_ptr<IExecutionContext> executionContext)
    : _executionContext(std::move(executionContext)),
      _log(LogManager::GetLogger("ApplicationOptionsManager")),
      _store(std::move(store)) {
  ThrowIfEmpty(_store, "store");
  ThrowIfEmpty(_executionContext, "executionContext");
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
  const CompanyPtr activeCompany = ActiveCompany(*_executionContext);
  if (_options) throw std::logic_error("Options already loaded");
  const Companies companies = DeviceCompanies(*_executionContext);
  for (const CompanyPtr& company : companies)
    if (!company->ApplicationOptions) _log->LogErrorFormat("Company ID {0}, havn't options", company->Id);
  ApplicationOptionsDto options = CompanyDefaults(*activeCompany, companies);
  bool isStoreRead = true;
  try {
    options = ReadStoredOptions();
  } catch (const BrokenOptions&) {
    _log->LogException(std::current_exception());
  } catch (...) {
    _log->LogException(std::current_exception());
    isStoreRead = false;
  }
  CompleteOptions(options);

  _options = std::move(options);
  _temporaryDefaults.reset();
  if (isStoreRead)
    SaveOptions(*_options);
  else
    _temporaryDefaults = ViewOf(*_options);
  _previousCompanyId = ActiveCompanyId();
}

ApplicationOptionsDto BaseApplicationOptionsManager::ReadStoredOptions() const {
  const Companies companies = DeviceCompanies(*_executionContext);
  const ApplicationOptionsDto companyDefaults = CompanyDefaults(*ActiveCompany(*_executionContext), companies);
  auto storedOptions = _store->Load();
  if (!storedOptions) return companyDefaults;
  for (const CompanyPtr& company : companies) {
    const std::string key = CompanyKey(company->Id, company->TeamSlug);
    ReplaceStaleProvider(storedOptions->CustomMapProviders, key, company->CustomMapTilesProviders,
                         OptionsOf(*company).CustomMapProvider);
    ReplaceStaleProvider(storedOptions->CustomElevationProviders, key, company->CustomElevationTilesProviders,
                         OptionsOf(*company).CustomElevationProvider);
  }
  return ApplicationOptionsMerger::Merge(companyDefaults, *storedOptions);
}

void BaseApplicationOptionsManager::UpdateOptionsOnLeaving(const ApplicationOptionsViewModel& newOptions) {
  try {
    UpdateOptions(newOptions);
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void BaseApplicationOptionsManager::SaveOptions(const ApplicationOptionsDto& options) {
  if (IsStoreUnread()) throw std::runtime_error("The options are not saved: those on the phone cannot be read.");
  _store->Save(options);
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::MergeWithStored(ApplicationOptionsViewModel changed) {
  ApplicationOptionsDto storedOptions = ReadStoredOptions();
  CompleteOptions(storedOptions);
  const ApplicationOptionsViewModel storedView = ViewOf(storedOptions);
  VisitMembers<ApplicationOptionsViewModel>([&](std::string_view, auto member) {
    if (changed.*member == (*_temporaryDefaults).*member) changed.*member = storedView.*member;
  });
  // Copies the stored providers of the other companies. Those of the active company are in the returned options.
  const auto copyOtherCompanies = [&](Providers& current, const Providers& read) {
    for (auto& [company, provider] : current)
      if (company != ActiveCompanyId()) provider = ProviderOf(read, company);
  };
  copyOtherCompanies(_options->CustomMapProviders, storedOptions.CustomMapProviders);
  copyOtherCompanies(_options->CustomElevationProviders, storedOptions.CustomElevationProviders);
  _options->GnssBridgeId = storedOptions.GnssBridgeId;
  _options->GnssBridgeName = storedOptions.GnssBridgeName;
  _temporaryDefaults.reset();
  return changed;
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::GetOptions() const {
  if (_options) return ViewOf(*_options);
  _log->LogError("Options aren't loaded, load options before call, default values are used");
  return ApplicationOptionsViewModel(BuiltInOptions());
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::ViewOf(const ApplicationOptionsDto& options) const {
  ApplicationOptionsViewModel view(options);
  if (!IsSupported(options.ExternalGnssProviderDetails)) view.GnssMode = GnssMode::Internal;
  view.CustomMapProvider = ProviderOf(options.CustomMapProviders, ActiveCompanyId());
  view.CustomElevationProvider = ProviderOf(options.CustomElevationProviders, ActiveCompanyId());
  return view;
}

std::pair<std::string, std::string> BaseApplicationOptionsManager::GetGnssBridgeInfo() const {
  if (!_options) throw std::logic_error("Options aren't loaded, load options before call");
  return {_options->GnssBridgeId, _options->GnssBridgeName};
}

}  // namespace plom
