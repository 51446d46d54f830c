// The companies and teams that the device may work for, and the one that is active.
#pragma once

#include "CompaniesApiClient.h"
#include "Component.h"
#include "ILog.h"
#include "PersistentWarning.h"
#include "SignInSession.h"

namespace plom {

// Session properties written here: "DeviceCompanies", one entry for each company and team, and of the active one
// "ActiveCompany", "ActiveCompanyId", "ActiveTeamSlug" and "ActiveTeamName".
class CompaniesManager : public Component {
 public:
  CompaniesManager(const std::string& backendServerUrl, std::shared_ptr<SignInSession> session);

  Event<> OnActiveCompanyUpdated;
  Event<> OnDeviceCompaniesUpdated;  // some came later than the others

  // A team may prescribe the phone's own lock. At the start the application asks for it once the options are there;
  // later, whoever refuses it stays where he is.
  enum class Lock { CheckLater, CheckNow };
  class UnlockFailed : public std::runtime_error {
    using std::runtime_error::runtime_error;
  };
  // Fetches the entry anew and makes it active. When that fails, nothing has changed.
  Routine UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug, Lock lock);
  void UpdateActiveCompany(const CompanyPtr& company);

  // Ends when every team has been asked for, or after a minute if some have come by then. The others join them as they
  // come: each is asked for until the service refuses it. A company may have no teams yet.
  Routine DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany);
  Routine SuperDeviceCompaniesLoading();
  // What is still missing is asked for no more, or again.
  void StopLoading();
  void ResumeLoading();

  std::vector<CompanyPtr> DeviceCompanies() const;

 private:
  struct Teams;  // that an identity names
  using TeamsPtr = std::shared_ptr<Teams>;

  static Routine FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug, Lock lock);
  static Routine LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                           JsonMap<std::vector<std::string>> teamSlugsPerCompany);
  static Routine AskForTeams(CompaniesManager* manager, TeamsPtr teams);
  static Routine LoadAll(CompaniesManager* manager);
  void Ask(const TeamsPtr& teams);
  void Offer(const Teams& teams, std::vector<CompanyPtr> present);
  void SetDeviceCompanies(const std::vector<CompanyPtr>& companies);
  void TellAboutLayers(const CompanyViewModel& company);

  CompaniesApiClient _companiesApiClient;
  std::shared_ptr<SignInSession> _session;
  std::vector<RoutineHandle> _asking;
  PersistentWarning _ofMissingLayers;
  LogPtr _log;
};

}  // namespace plom
