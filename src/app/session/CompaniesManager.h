// The companies and teams that the device may work for, and the one that is active.
#pragma once

#include "CompaniesApiClient.h"
#include "Component.h"
#include "ILog.h"

namespace plom {

// Session properties written here: "DeviceCompanies", one entry for each company and team, and of the active one
// "ActiveCompany", "ActiveCompanyId", "ActiveTeamSlug" and "ActiveTeamName".
class CompaniesManager : public Component {
 public:
  CompaniesManager(const std::string& backendServerUrl, SessionPtr session);

  Event<> OnActiveCompanyUpdated;

  // Fetches the entry anew and makes it active. When that fails, nothing has changed.
  Routine UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug);
  void UpdateActiveCompany(const CompanyPtr& company);

  // Leaves out, with a log entry, what cannot be fetched; it joins the others once the service is back. A company
  // without its list of teams fails the loading.
  Routine DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany);
  Routine SuperDeviceCompaniesLoading();

  std::vector<CompanyPtr> DeviceCompanies() const;
  // After a loading that found none: the device still works for the active one.
  void KeepActiveCompany();

 private:
  static Routine FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug);
  using TeamAddress = std::pair<std::string, std::string>;  // the company's slug and the team's
  static Routine LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                           JsonMap<std::vector<std::string>> teamSlugsPerCompany);
  static Routine LoadMissing(CompaniesManager* manager, std::vector<TeamAddress> missing);
  static Routine LoadAll(CompaniesManager* manager);
  void TellAboutLayers(const CompanyViewModel& company);

  CompaniesApiClient _companiesApiClient;
  SessionPtr _session;
  RoutineHandle _loadingMissing;
  Guid _missingLayersNotice;  // empty while none is shown
  LogPtr _log;
};

}  // namespace plom
