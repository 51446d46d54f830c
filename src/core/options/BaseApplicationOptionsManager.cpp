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
const ApplicationOptionsViewModel& OptionsOfCompany(const CompanyViewModel& company) {
  static const ApplicationOptionsViewModel BUILT_IN_OPTIONS(BuiltInOptions());
  return company.ApplicationOptions ? *company.ApplicationOptions : BUILT_IN_OPTIONS;
}

// Returns the language of the application's texts.
Language ApplicationLanguage() {
  for (const auto& entry : EnumEntries<Language>())
    if (LanguageCode(entry.Value) == CurrentLanguage()) return entry.Value;
  return BuiltInOptions().Language;
}

// Returns the active company's options, with the custom providers of all companies of this device.
ApplicationOptionsDto CompanyDefaults(const CompanyViewModel& activeCompany, const Companies& companies) {
  auto options = ApplicationOptionsDto::MapFromViewModel(OptionsOfCompany(activeCompany));
  // If the company's language is the built-in one, the company has not chosen a language. Then the application keeps
  // its current language.
  if (options.Language == BuiltInOptions().Language) options.Language = ApplicationLanguage();
  for (const CompanyPtr& company : companies) {
    const std::string companyKey = CompanyKey(company->Id, company->TeamSlug);
    if (FindByKey(options.CustomMapProviders, companyKey))
      throw std::runtime_error("The company and team " + companyKey + " occur twice.");
    options.CustomMapProviders.emplace_back(companyKey, OptionsOfCompany(*company).CustomMapProvider);
    options.CustomElevationProviders.emplace_back(companyKey, OptionsOfCompany(*company).CustomElevationProvider);
  }
  return options;
}

// Replaces the provider chosen for this company by the company's default, if the company no longer offers the provider.
void ReplaceWithdrawnProvider(Providers& chosenProviders, const std::string& companyKey,
                              const JsonMap<std::string>& offeredProviders, const std::optional<Guid>& companyDefault) {
  for (auto& [key, provider] : chosenProviders) {
    if (key != companyKey || !provider) continue;
    const bool isOffered =
        std::any_of(offeredProviders.begin(), offeredProviders.end(),
                    [&](const auto& offeredProvider) { return Guid::Parse(offeredProvider.first) == provider; });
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

// Sets the antenna position and the elevation pole if they are missing, because other code relies on them.
void SetMissingOptions(ApplicationOptionsDto& options) {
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

std::optional<Guid> BaseApplicationOptionsManager::FindCustomTilesProvider(const Providers& providers,
                                                                           std::string_view companyKey) {
  const auto* provider = FindByKey(providers, companyKey);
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
  bool canOverwriteStoredOptions = true;
  try {
    options = ReadStoredOptions();
  } catch (const BrokenOptions&) {
    _log->LogException(std::current_exception());
  } catch (...) {
    _log->LogException(std::current_exception());
    canOverwriteStoredOptions = false;
  }
  SetMissingOptions(options);

  _options = std::move(options);
  _temporaryDefaults.reset();
  if (canOverwriteStoredOptions)
    SaveOptions(*_options);
  else
    _temporaryDefaults = ToViewModel(*_options);
  _previousCompanyId = ActiveCompanyId();
}

ApplicationOptionsDto BaseApplicationOptionsManager::ReadStoredOptions() const {
  const Companies companies = DeviceCompanies(*_executionContext);
  const ApplicationOptionsDto companyDefaults = CompanyDefaults(*ActiveCompany(*_executionContext), companies);
  auto storedOptions = _store->Load();
  if (!storedOptions) return companyDefaults;
  for (const CompanyPtr& company : companies) {
    const std::string companyKey = CompanyKey(company->Id, company->TeamSlug);
    ReplaceWithdrawnProvider(storedOptions->CustomMapProviders, companyKey, company->CustomMapTilesProviders,
                             OptionsOfCompany(*company).CustomMapProvider);
    ReplaceWithdrawnProvider(storedOptions->CustomElevationProviders, companyKey,
                             company->CustomElevationTilesProviders,
                             OptionsOfCompany(*company).CustomElevationProvider);
  }
  return ApplicationOptionsMerger::Merge(companyDefaults, *storedOptions);
}

void BaseApplicationOptionsManager::TryUpdateOptions(const ApplicationOptionsViewModel& newOptions) {
  try {
    UpdateOptions(newOptions);
  } catch (...) {
    _log->LogException(std::current_exception());
  }
}

void BaseApplicationOptionsManager::SaveOptions(const ApplicationOptionsDto& options) {
  if (AreStoredOptionsUnreadable())
    throw std::runtime_error("The options are not saved: those on the phone cannot be read.");
  _store->Save(options);
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::MergeWithStoredOptions(
    ApplicationOptionsViewModel changedOptions) {
  ApplicationOptionsDto storedOptions = ReadStoredOptions();
  SetMissingOptions(storedOptions);
  const ApplicationOptionsViewModel storedViewModel = ToViewModel(storedOptions);
  VisitMembers<ApplicationOptionsViewModel>([&](std::string_view, auto member) {
    if (changedOptions.*member == (*_temporaryDefaults).*member) changedOptions.*member = storedViewModel.*member;
  });
  // Copies the stored custom providers of all companies except the active one to _options. changedOptions has the
  // active company's providers.
  const auto copyProvidersOfOtherCompanies = [&](Providers& currentProviders, const Providers& storedProviders) {
    for (auto& [companyKey, provider] : currentProviders)
      if (companyKey != ActiveCompanyId()) provider = FindCustomTilesProvider(storedProviders, companyKey);
  };
  copyProvidersOfOtherCompanies(_options->CustomMapProviders, storedOptions.CustomMapProviders);
  copyProvidersOfOtherCompanies(_options->CustomElevationProviders, storedOptions.CustomElevationProviders);
  _options->GnssBridgeId = storedOptions.GnssBridgeId;
  _options->GnssBridgeName = storedOptions.GnssBridgeName;
  _temporaryDefaults.reset();
  return changedOptions;
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::GetOptions() const {
  if (_options) return ToViewModel(*_options);
  _log->LogError("Options aren't loaded, load options before call, default values are used");
  return ApplicationOptionsViewModel(BuiltInOptions());
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::ToViewModel(const ApplicationOptionsDto& options) const {
  ApplicationOptionsViewModel viewModel(options);
  if (!IsProviderSupported(options.ExternalGnssProviderDetails)) viewModel.GnssMode = GnssMode::Internal;
  viewModel.CustomMapProvider = FindCustomTilesProvider(options.CustomMapProviders, ActiveCompanyId());
  viewModel.CustomElevationProvider = FindCustomTilesProvider(options.CustomElevationProviders, ActiveCompanyId());
  return viewModel;
}

std::pair<std::string, std::string> BaseApplicationOptionsManager::GetGnssBridgeInfo() const {
  if (!_options) throw std::logic_error("Options aren't loaded, load options before call");
  return {_options->GnssBridgeId, _options->GnssBridgeName};
}

}  // namespace plom
