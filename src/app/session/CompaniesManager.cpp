#include "CompaniesManager.h"

#include "ExpectGiven.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"

namespace plom {
namespace {
constexpr std::string_view DEVICE_COMPANIES_PROPERTY = "DeviceCompanies";
}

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
                                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany) const {
  return LoadTeams(this, companySlugs, teamSlugsPerCompany);
}

Routine CompaniesManager::LoadTeams(const CompaniesManager* manager, std::vector<std::string> companySlugs,
                                    JsonMap<std::vector<std::string>> teamSlugsPerCompany) {
  std::vector<CompanyPtr> companies;
  for (const std::string& companySlug : companySlugs) {
    const auto* teamSlugs = FindIn(teamSlugsPerCompany, companySlug);
    if (!teamSlugs) throw std::runtime_error("The identity names no teams of the company " + companySlug + ".");
    for (const std::string& teamSlug : *teamSlugs) {
      const auto fetching = AsTask<CompanyPtr>(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
      co_yield fetching.Run();
      if (fetching.IsFaulted())
        manager->_log->LogErrorFormat("Exception : {0}", MessageOf(fetching.Exception()));
      else if (CompanyPtr company = fetching.Result())
        companies.push_back(std::move(company));
    }
  }
  manager->_session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(companies));
}

Routine CompaniesManager::SuperDeviceCompaniesLoading() const { return LoadAll(this); }

Routine CompaniesManager::LoadAll(const CompaniesManager* manager) {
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
