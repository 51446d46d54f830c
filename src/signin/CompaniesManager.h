// Loads the companies and teams to which the device has access, and activates one of them.
#pragma once

#include "CompaniesApiClient.h"
#include "Component.h"
#include "ILog.h"
#include "PersistentWarning.h"
#include "SignInSession.h"

namespace plom {

// Writes these session properties: "DeviceCompanies" has one entry for each company and team. "ActiveCompany",
// "ActiveCompanyId", "ActiveTeamSlug" and "ActiveTeamName" describe the active company and team.
class CompaniesManager : public Component {
 public:
  CompaniesManager(const std::string& backendServerUrl, std::shared_ptr<SignInSession> session);

  Event<> OnActiveCompanyUpdated;
  Event<> OnDeviceCompaniesUpdated;  // more companies have been loaded

  // For teams that require the user to unlock the phone. CheckNow: the team is activated only if the user does so.
  // CheckLater: the application asks the user itself, when it has loaded the options at its start.
  enum class Lock { CheckLater, CheckNow };
  class UnlockFailed : public std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  // Reloads the company from the service and activates it. If this fails, nothing changes.
  Routine UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug, Lock lock);
  void UpdateActiveCompany(const CompanyPtr& company);

  // Finishes when each team has been requested once, or after a minute if at least one is loaded. Missing teams are
  // requested again, until they are loaded or the service refuses them. A company may have no teams yet.
  Routine DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany);
  Routine SuperDeviceCompaniesLoading();
  // Stop or resume the requests for teams that are not loaded yet.
  void StopLoading();
  void ResumeLoading();

  std::vector<CompanyPtr> DeviceCompanies() const;

 private:
  struct Teams;  // all teams of an identity, loaded or not
  using TeamsPtr = std::shared_ptr<Teams>;

  static Routine FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug, Lock lock);
  static Routine LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                           JsonMap<std::vector<std::string>> teamSlugsPerCompany);
  static Routine RequestTeams(CompaniesManager* manager, TeamsPtr teams);
  static Routine LoadAllCompanies(CompaniesManager* manager);
  void RequestMissingTeams(const TeamsPtr& teams);
  void PublishCompanies(const Teams& teams, std::vector<CompanyPtr> existing);
  void SetDeviceCompanies(const std::vector<CompanyPtr>& companies);
  void UpdateLayersNotice(const CompanyViewModel& company);

  CompaniesApiClient _companiesApiClient;
  std::shared_ptr<SignInSession> _session;
  std::vector<RoutineHandle> _teamRequests;
  PersistentWarning _noLayersNotice;
  LogPtr _log;
};

}  // namespace plom
