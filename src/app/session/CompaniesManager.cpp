#include "CompaniesManager.h"

#include "ExpectGiven.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr std::string_view DEVICE_COMPANIES_PROPERTY = "DeviceCompanies";
constexpr double SECONDS_AFTER_FAILURE = 10;

// No answer came, or the service itself failed.
bool MayGoWellLater(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const RequestFailure& request) {
    return request.Status() == 0 || request.Status() >= 500;
  } catch (...) {
    return false;
  }
}

}  // namespace

CompaniesManager::CompaniesManager(const std::string& backendServerUrl, SessionPtr session)
    : _companiesApiClient(backendServerUrl, session),
      _session(std::move(session)),
      _log(LogManager::GetLogger<CompaniesManager>()) {}

Routine CompaniesManager::UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug) {
  return FetchAndActivate(this, companySlug, teamSlug);
}

Routine CompaniesManager::FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug) {
  const auto fetching = AsTask<CompanyPtr>(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
  co_yield fetching.Run();
  manager->UpdateActiveCompany(fetching.Result());
}

void CompaniesManager::UpdateActiveCompany(const CompanyPtr& company) {
  ExpectGiven(company, "company");
  std::vector<CompanyPtr> companies = DeviceCompanies();
  const auto isSame = [&](const CompanyPtr& entry) {
    return entry->Id == company->Id && entry->TeamSlug == company->TeamSlug;
  };
  const auto entry = std::find_if(companies.begin(), companies.end(), isSame);
  if (entry == companies.end()) {
    companies.push_back(company);  // could not be fetched when the list was loaded
  } else {
    if (std::any_of(entry + 1, companies.end(), isSame))
      throw std::runtime_error(
          Format("The device has more than one entry for {0}/{1}.", company->Slug, company->TeamSlug));
    auto updated = std::make_shared<CompanyViewModel>(**entry);
    updated->ApplicationOptions = company->ApplicationOptions;
    *entry = std::move(updated);
  }

  _session->SetProperty("ActiveCompanyId", company->Id);
  _session->SetProperty("ActiveTeamSlug", company->TeamSlug);
  _session->SetProperty("ActiveTeamName", company->TeamName);
  _session->SetProperty("ActiveCompany", company);
  _session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(companies));
  TellAboutLayers(*company);
  OnActiveCompanyUpdated.Invoke();
}

void CompaniesManager::TellAboutLayers(const CompanyViewModel& company) {
  auto& notifications = SingletonOf<NotificationManager>();
  notifications.HideNotification(std::exchange(_missingLayersNotice, Guid()));
  if (company.Layers.empty())
    _missingLayersNotice = notifications.ShowNotificationPermanent(
        NotificationType::Warning, Localise("SystemMessages/update_active_company_if_layers_count_zero"));
}

Routine CompaniesManager::DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany) {
  return LoadTeams(this, companySlugs, teamSlugsPerCompany);
}

Routine CompaniesManager::LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                                    JsonMap<std::vector<std::string>> teamSlugsPerCompany) {
  manager->_loadingMissing.Stop();
  std::vector<CompanyPtr> companies;
  std::vector<TeamAddress> missing;
  for (const std::string& companySlug : companySlugs) {
    const auto* teamSlugs = FindIn(teamSlugsPerCompany, companySlug);
    if (!teamSlugs) throw std::runtime_error("The identity names no teams of the company " + companySlug + ".");
    for (const std::string& teamSlug : *teamSlugs) {
      const auto fetching = AsTask<CompanyPtr>(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
      co_yield fetching.Run();
      if (fetching.IsFaulted()) {
        manager->_log->LogErrorFormat("Exception : {0}", MessageOf(fetching.Exception()));
        if (MayGoWellLater(fetching.Exception())) missing.emplace_back(companySlug, teamSlug);
      } else if (CompanyPtr company = fetching.Result()) {
        companies.push_back(std::move(company));
      }
    }
  }
  const bool hasSome = !companies.empty();  // else the whole loading is repeated
  manager->_session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(companies));
  if (hasSome && !missing.empty()) manager->_loadingMissing = manager->StartRoutine(LoadMissing(manager, missing));
}

// A team that was left out could not be chosen until the next start.
Routine CompaniesManager::LoadMissing(CompaniesManager* manager, std::vector<TeamAddress> missing) {
  while (!missing.empty()) {
    co_yield Seconds{SECONDS_AFTER_FAILURE};
    const TeamAddress address = missing.front();
    const auto fetching = AsTask<CompanyPtr>(manager->_companiesApiClient.GetCompany(address.first, address.second));
    co_yield fetching.Run();
    if (fetching.IsFaulted() && MayGoWellLater(fetching.Exception())) continue;
    missing.erase(missing.begin());
    const CompanyPtr company = fetching.IsFaulted() ? nullptr : fetching.Result();
    std::vector<CompanyPtr> companies = manager->DeviceCompanies();
    const bool isKnown = std::ranges::any_of(companies, [&](const CompanyPtr& known) {
      return company && known->Id == company->Id && known->TeamSlug == company->TeamSlug;
    });
    if (!company || isKnown) continue;  // it may have been chosen by a link meanwhile
    companies.push_back(company);
    manager->_session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(companies));
  }
}

Routine CompaniesManager::SuperDeviceCompaniesLoading() { return LoadAll(this); }

Routine CompaniesManager::LoadAll(CompaniesManager* manager) {
  manager->_loadingMissing.Stop();
  const auto fetching = AsTask<std::vector<CompanyPtr>>(manager->_companiesApiClient.GetCompanies());
  co_yield fetching.Run();
  manager->_session->SetProperty(DEVICE_COMPANIES_PROPERTY, fetching.Result());
}

std::vector<CompanyPtr> CompaniesManager::DeviceCompanies() const {
  std::vector<CompanyPtr> companies;
  _session->TryGetProperty(DEVICE_COMPANIES_PROPERTY, companies);
  return companies;
}

void CompaniesManager::KeepActiveCompany() {
  CompanyPtr active;
  if (DeviceCompanies().empty() && _session->TryGetProperty("ActiveCompany", active))
    _session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::vector{active});
}

}  // namespace plom
