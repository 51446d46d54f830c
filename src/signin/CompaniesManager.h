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
  Event<> OnDeviceCompaniesUpdated;  // DeviceCompanies() contains newly loaded companies

  // When the user must unlock the phone, if the team's options require it:
  //  - Now: before the team is activated. If the user cancels, UpdateActiveCompany() throws UnlockFailed.
  //  - Later: the main scene asks the user after the sign-in.
  enum class UnlockCheck { Later, Now };
  class UnlockFailed : public std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  // Loads the company from the service and activates it. If this fails, the previous company stays active.
  Routine UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug, UnlockCheck unlockCheck);
  void UpdateActiveCompany(const CompanyPtr& company);

  // Loads the companies of all teams. The routine ends when the first request for each team is done. After a minute, it
  // does not wait for all teams, but only until one is loaded. Failed requests are repeated in the background, until
  // the team is loaded or the service refuses the request.
  Routine DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany);
  Routine SuperDeviceCompaniesLoading();  // loads all companies with one request
  // StopLoading() stops the requests for teams that are not loaded yet. ResumeLoading() continues them.
  void StopLoading();
  void ResumeLoading();

  std::vector<CompanyPtr> DeviceCompanies() const;

 private:
  struct Teams;  // all teams of an identity, and the state of their loading
  using TeamsPtr = std::shared_ptr<Teams>;

  static Routine FetchAndActivateCompany(CompaniesManager* manager, std::string companySlug, std::string teamSlug,
                                         UnlockCheck unlockCheck);
  static Routine LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                           JsonMap<std::vector<std::string>> teamSlugsPerCompany);
  static Routine RequestQueuedTeams(CompaniesManager* manager, TeamsPtr teams);
  static Routine LoadAllCompanies(CompaniesManager* manager);
  void StartTeamRequests(const TeamsPtr& teams);
  void PublishCompanies(const Teams& teams, std::vector<CompanyPtr> existingCompanies);
  void SetDeviceCompanies(const std::vector<CompanyPtr>& companies);
  void UpdateNoLayersNotice(const CompanyViewModel& company);

  CompaniesApiClient _companiesApiClient;
  std::shared_ptr<SignInSession> _signInSession;
  std::vector<RoutineHandle> _teamLoadingRoutines;
  PersistentWarning _noLayersNotice;
  LogPtr _log;
};

}  // namespace plom
