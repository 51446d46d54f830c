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

// A company that sends none has the built-in ones.
const ApplicationOptionsViewModel& OptionsOf(const CompanyViewModel& company) {
  static const ApplicationOptionsViewModel BUILT_IN(BuiltInOptions());
  return company.ApplicationOptions ? *company.ApplicationOptions : BUILT_IN;
}

// In which the application speaks.
Language PresentLanguage() {
  for (const auto& entry : EnumEntries<Language>())
    if (LanguageCode(entry.Value) == CurrentLanguage()) return entry.Value;
  return BuiltInOptions().Language;
}

// What the active company prescribes, with the custom providers of every company of the device.
ApplicationOptionsDto CompanySide(const CompanyViewModel& active, const Companies& companies) {
  auto options = ApplicationOptionsDto::MapFromViewModel(OptionsOf(active));
  // A company that has set no language of its own leaves the phone's.
  if (options.Language == BuiltInOptions().Language) options.Language = PresentLanguage();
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

CompanyPtr ActiveCompany(const IExecutionContext& context) {
  CompanyPtr active;
  context.TryGetProperty("ActiveCompany", active);
  if (!active) throw std::logic_error("Application options can't be run since active company is null");
  return active;
}

Companies DeviceCompanies(const IExecutionContext& context) {
  return context.GetProperty<Companies>("DeviceCompanies");
}

// Later reads rely on both.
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
  const CompanyPtr active = ActiveCompany(*_executionContext);
  if (_options) throw std::logic_error("Options already loaded");
  const Companies companies = DeviceCompanies(*_executionContext);
  for (const CompanyPtr& company : companies)
    if (!company->ApplicationOptions) _log->LogErrorFormat("Company ID {0}, havn't options", company->Id);
  ApplicationOptionsDto options = CompanySide(*active, companies);
  bool isStoreRead = true;
  try {
    options = ReadStored();
  } catch (const BrokenOptions&) {
    _log->LogException(std::current_exception());
  } catch (...) {
    _log->LogException(std::current_exception());
    isStoreRead = false;
  }
  CompleteOptions(options);

  _options = std::move(options);
  _standIns.reset();
  if (isStoreRead)
    SaveOptions(*_options);
  else
    _standIns = ViewOf(*_options);
  _previousCompanyId = ActiveCompanyId();
}

ApplicationOptionsDto BaseApplicationOptionsManager::ReadStored() const {
  const Companies companies = DeviceCompanies(*_executionContext);
  const ApplicationOptionsDto companySide = CompanySide(*ActiveCompany(*_executionContext), companies);
  auto stored = _store->Load();
  if (!stored) return companySide;
  for (const CompanyPtr& company : companies) {
    const std::string key = CompanyKey(company->Id, company->TeamSlug);
    DropStaleProvider(stored->CustomMapProviders, key, company->CustomMapTilesProviders,
                      OptionsOf(*company).CustomMapProvider);
    DropStaleProvider(stored->CustomElevationProviders, key, company->CustomElevationTilesProviders,
                      OptionsOf(*company).CustomElevationProvider);
  }
  return ApplicationOptionsMerger::Merge(companySide, *stored);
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
  ApplicationOptionsDto stored = ReadStored();
  CompleteOptions(stored);
  const ApplicationOptionsViewModel shown = ViewOf(stored);
  VisitMembers<ApplicationOptionsViewModel>([&](std::string_view, auto member) {
    if (changed.*member == (*_standIns).*member) changed.*member = shown.*member;
  });
  // The active company's own providers change as all that is shown.
  const auto takeOthers = [&](Providers& current, const Providers& read) {
    for (auto& [company, provider] : current)
      if (company != ActiveCompanyId()) provider = ProviderOf(read, company);
  };
  takeOthers(_options->CustomMapProviders, stored.CustomMapProviders);
  takeOthers(_options->CustomElevationProviders, stored.CustomElevationProviders);
  _options->GnssBridgeId = stored.GnssBridgeId;
  _options->GnssBridgeName = stored.GnssBridgeName;
  _standIns.reset();
  return changed;
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::GetOptions() const {
  if (_options) return ViewOf(*_options);
  _log->LogError("Options aren't loaded, load options before call, default values are used");
  return ApplicationOptionsViewModel(BuiltInOptions());
}

ApplicationOptionsViewModel BaseApplicationOptionsManager::ViewOf(const ApplicationOptionsDto& options) const {
  ApplicationOptionsViewModel view(options);
  if (!IsKnown(options.ExternalGnssProviderDetails)) view.GnssMode = GnssMode::Internal;
  view.CustomMapProvider = ProviderOf(options.CustomMapProviders, ActiveCompanyId());
  view.CustomElevationProvider = ProviderOf(options.CustomElevationProviders, ActiveCompanyId());
  return view;
}

std::pair<std::string, std::string> BaseApplicationOptionsManager::GetGnssBridgeInfo() const {
  if (!_options) throw std::logic_error("Options aren't loaded, load options before call");
  return {_options->GnssBridgeId, _options->GnssBridgeName};
}

}  // namespace plom
