/*
 * Loads the companies behind the teams of an identity, stores them as a list in the sign-in
 * session and makes one of them active. One shared Teams object links the loading steps: LoadTeams
 * fills it and waits, RequestQueuedTeams routines take work from its queue and store results in
 * it, and ResumeLoading gets it back from the session after a stop. New lists go through
 * SetDeviceCompanies, which filters them. Activation writes to the same list, so publishing a late
 * team has to keep the entries that are already there.
 */
#include "CompaniesManager.h"

#include <deque>

#include "Clock.h"
#include "LocalAuthentication.h"
#include "Localisation.h"
#include "Refusal.h"
#include "RetryPause.h"
#include "Scene.h"

namespace plom {
namespace {

constexpr std::string_view DEVICE_COMPANIES_PROPERTY = "DeviceCompanies";
constexpr std::string_view DEVICE_TEAMS_PROPERTY = "DeviceTeams";  // also lists teams that are not loaded yet
constexpr double ALL_TEAMS_TIMEOUT_SECONDS = 60;                   // longest wait for missing teams if one is loaded
constexpr int MAX_PARALLEL_REQUESTS = 4;

// The id alone is not enough, because a company has one entry per team. Both pointers must be
// non-null.
bool IsSameTeam(const CompanyPtr& a, const CompanyPtr& b) { return a->Id == b->Id && a->TeamSlug == b->TeamSlug; }

// True if the company has an id, a slug and the slug of its team. A damaged response may lack some of them.
bool IsCompanyComplete(const CompanyPtr& company) {
  return company && !company->Id.IsEmpty() && !company->Slug.empty() && !company->TeamSlug.empty();
}

// Also throws for a null pointer. Returns its argument, so that a result can be checked and used
// in one expression.
CompanyPtr RequireCompleteCompany(const CompanyPtr& company) {
  if (!IsCompanyComplete(company)) throw std::runtime_error("The response has no complete company.");
  return company;
}

}  // namespace

// AllTeams must not grow once requests have started: the queue holds indices into it, and the
// routines keep a reference to a Team while they wait.
struct CompaniesManager::Teams {
  struct Team {
    std::string CompanySlug, Slug;
    CompanyPtr LoadedCompany;  // null until the company is loaded
    // Set after success, failure or refusal, and not reset by ResumeLoading. A team that failed
    // before a stop therefore starts with a pause when it is requested again.
    bool IsFirstRequestDone = false;
    bool IsAccessRefused = false;
  };
  std::vector<Team> AllTeams;                 // in the order in which the identity lists them
  std::deque<std::size_t> QueuedTeamIndices;  // teams to request; after a failure without a refusal, appended again
  bool IsListPublished = false;

  void Add(const std::string& companySlug, const std::string& teamSlug) {
    const auto hasSameSlugs = [&](const Team& team) {
      return team.CompanySlug == companySlug && team.Slug == teamSlug;
    };
    if (!companySlug.empty() && !teamSlug.empty() && std::ranges::none_of(AllTeams, hasSameSlugs))
      AllTeams.push_back({companySlug, teamSlug});
  }
  // Also true for an empty list, so an identity without teams does not wait and gets an empty list
  // of companies.
  bool AreFirstRequestsDone() const { return std::ranges::all_of(AllTeams, &Team::IsFirstRequestDone); }
  bool IsAnyCompanyLoaded() const {
    return std::ranges::any_of(AllTeams, [](const Team& team) { return team.LoadedCompany != nullptr; });
  }
};

CompaniesManager::CompaniesManager(const std::string& backendServerUrl, std::shared_ptr<SignInSession> session)
    : _companiesApiClient(backendServerUrl, session),
      _signInSession(std::move(session)),
      _log(LogManager::GetLogger<CompaniesManager>()) {}

// ---- the active company ----

Routine CompaniesManager::UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug,
                                              UnlockCheck unlockCheck) {
  return FetchAndActivateCompany(this, companySlug, teamSlug, unlockCheck);
}

// The slugs are passed by value because the routine continues after its caller has returned.
// References could then point to destroyed strings.
Routine CompaniesManager::FetchAndActivateCompany(CompaniesManager* manager, std::string companySlug,
                                                  std::string teamSlug, UnlockCheck unlockCheck) {
  const auto companyTask = AsTask(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
  co_yield companyTask.Run();
  const CompanyPtr company = RequireCompleteCompany(companyTask.Result());
  const bool isUnlockRequired =
      company->ApplicationOptions && company->ApplicationOptions->IsLocalAuthenticationEnabled;
  // This comes before any session property is written, so a cancelled unlock leaves the previous
  // company active.
  if (isUnlockRequired && unlockCheck == UnlockCheck::Now) {
    const auto unlockTask = AsTask(SingletonOf<LocalAuthentication>().RequestUnlock());
    co_yield unlockTask.Run();
    if (!unlockTask.Result())
      throw UnlockFailed("The team was not opened, because the user has not opened the phone's lock.");
  }
  manager->UpdateActiveCompany(company);
}

void CompaniesManager::UpdateActiveCompany(const CompanyPtr& company) {
  RequireCompleteCompany(company);
  std::vector<CompanyPtr> companies = DeviceCompanies();
  const auto listedCompany =
      std::ranges::find_if(companies, [&](const CompanyPtr& other) { return IsSameTeam(other, company); });
  if (listedCompany == companies.end()) {
    companies.push_back(company);  // the loaded list did not contain this company
  } else {
    // The entry is replaced by a changed copy, because other holders of the pointer share the old
    // object. Only the options come from the new response; the other fields stay as listed.
    auto updatedCompany = std::make_shared<CompanyViewModel>(**listedCompany);
    updatedCompany->ApplicationOptions = company->ApplicationOptions;
    *listedCompany = std::move(updatedCompany);
  }

  // All properties and the list are set before Commit(), and the event comes last, so that its
  // subscribers find the new company in the session.
  _signInSession->SetProperty("ActiveCompanyId", company->Id);
  _signInSession->SetProperty("ActiveTeamSlug", company->TeamSlug);
  _signInSession->SetProperty("ActiveTeamName", company->TeamName);
  _signInSession->SetProperty("ActiveCompany", company);
  SetDeviceCompanies(companies);
  _signInSession->Commit();
  UpdateNoLayersNotice(*company);
  OnActiveCompanyUpdated.Invoke();
}

void CompaniesManager::UpdateNoLayersNotice(const CompanyViewModel& company) {
  _noLayersNotice.Show(company.Layers.empty() ? Localise("SystemMessages/update_active_company_if_layers_count_zero")
                                              : "");
}

// ---- the list of companies ----

Routine CompaniesManager::DeviceCompaniesLoading(const std::vector<std::string>& companySlugs,
                                                 const JsonMap<std::vector<std::string>>& teamSlugsPerCompany) {
  return LoadTeams(this, companySlugs, teamSlugsPerCompany);
}

Routine CompaniesManager::LoadTeams(CompaniesManager* manager, std::vector<std::string> companySlugs,
                                    JsonMap<std::vector<std::string>> teamSlugsPerCompany) {
  const auto teams = std::make_shared<Teams>();
  for (const std::string& companySlug : companySlugs)
    if (const auto* teamSlugs = FindByKey(teamSlugsPerCompany, companySlug))
      for (const std::string& teamSlug : *teamSlugs) teams->Add(companySlug, teamSlug);
  // Stored before the first request, so that ResumeLoading() can continue even if this routine is
  // stopped while it waits.
  manager->_signInSession->SetProperty(DEVICE_TEAMS_PROPERTY, teams);
  manager->StartTeamRequests(teams);
  const double allTeamsTimeoutAt = CurrentClock().MonotonicSeconds() + ALL_TEAMS_TIMEOUT_SECONDS;
  // Example with three teams: if two are loaded and the third does not answer, the wait ends after
  // 60 seconds. If none is loaded by then, it goes on until one is loaded or all three first
  // requests are done, even if all of them failed.
  const Until loadingDone{[=] {
    return teams->AreFirstRequestsDone() ||
           (teams->IsAnyCompanyLoaded() && CurrentClock().MonotonicSeconds() > allTeamsTimeoutAt);
  }};
  co_yield loadingDone;
  teams->IsListPublished = true;
  manager->PublishCompanies(*teams, {});
}

void CompaniesManager::StartTeamRequests(const TeamsPtr& teams) {
  // The old routines must stop before the queue is rebuilt, or they would take teams from it too
  // and exceed the limit of parallel requests.
  StopLoading();
  teams->QueuedTeamIndices.clear();
  // Rebuilding from AllTeams also recovers a team whose index a stopped routine had already
  // removed from the queue.
  for (std::size_t i = 0; i < teams->AllTeams.size(); ++i)
    if (!teams->AllTeams[i].LoadedCompany && !teams->AllTeams[i].IsAccessRefused) teams->QueuedTeamIndices.push_back(i);
  // Ten queued teams get four routines, and two teams get two. A routine that finishes a team
  // takes the next one from the shared queue.
  const std::size_t routineCount = std::min<std::size_t>(teams->QueuedTeamIndices.size(), MAX_PARALLEL_REQUESTS);
  for (std::size_t i = 0; i < routineCount; ++i)
    _teamLoadingRoutines.push_back(StartRoutine(RequestQueuedTeams(this, teams)));
}

Routine CompaniesManager::RequestQueuedTeams(CompaniesManager* manager, TeamsPtr teams) {
  RetryPause retryPause;
  // A routine may end while another still waits for a response. No team is lost, because the
  // routine whose request fails appends the team and goes round its own loop again.
  while (!teams->QueuedTeamIndices.empty()) {
    const std::size_t teamIndex = teams->QueuedTeamIndices.front();
    teams->QueuedTeamIndices.pop_front();
    Teams::Team& team = teams->AllTeams[teamIndex];
    if (!teams->IsAnyCompanyLoaded()) retryPause.Reset();  // the pauses stay short until one company is loaded
    if (team.IsFirstRequestDone) co_yield retryPause.Wait();
    const auto companyTask = AsTask(manager->_companiesApiClient.GetCompany(team.CompanySlug, team.Slug));
    co_yield companyTask.Run();
    try {
      team.LoadedCompany = RequireCompleteCompany(companyTask.Result());
      retryPause.Reset();
      // Before the list is published, the result is only stored in the team, and LoadTeams
      // publishes it later. The current list is passed on to keep the options of a company
      // activated meanwhile.
      if (teams->IsListPublished) manager->PublishCompanies(*teams, manager->DeviceCompanies());
    } catch (...) {
      const std::exception_ptr failure = std::current_exception();
      // Only the first failure of a team is logged, so that repeated attempts do not fill the log.
      if (!team.IsFirstRequestDone) manager->_log->LogErrorFormat("Exception : {0}", MessageOf(failure));
      team.IsAccessRefused = IsRequestRefused(failure);
      if (!team.IsAccessRefused) teams->QueuedTeamIndices.push_back(teamIndex);
    }
    // Must stay after the handler, which uses the old value to recognise the first failure. A
    // refused team counts as done too, so it does not delay LoadTeams.
    team.IsFirstRequestDone = true;
  }
}

void CompaniesManager::StopLoading() {
  for (RoutineHandle& loadingRoutine : _teamLoadingRoutines) loadingRoutine.Stop();
  _teamLoadingRoutines.clear();
}

void CompaniesManager::ResumeLoading() {
  TeamsPtr teams;
  _signInSession->TryGetProperty(DEVICE_TEAMS_PROPERTY, teams);
  // Null after LoadAllCompanies, which leaves no single teams to continue with.
  if (!teams) return;
  // LoadTeams may have been stopped before it set this flag. Without it, teams loaded from now on
  // would be stored but not published.
  teams->IsListPublished = true;
  StartTeamRequests(teams);
}

// Publishes the loaded companies in the order in which the identity lists them, followed by the other existing
// companies. Existing companies are not replaced, because they have the latest options.
void CompaniesManager::PublishCompanies(const Teams& teams, std::vector<CompanyPtr> existingCompanies) {
  std::vector<CompanyPtr> companies;
  for (const Teams::Team& team : teams.AllTeams) {
    if (!team.LoadedCompany) continue;
    const auto existingCompany = std::ranges::find_if(
        existingCompanies, [&](const CompanyPtr& company) { return IsSameTeam(company, team.LoadedCompany); });
    companies.push_back(existingCompany == existingCompanies.end() ? team.LoadedCompany : *existingCompany);
  }
  // This appends companies that the loop has already added, and SetDeviceCompanies removes the
  // second copies. With loaded teams A and C and existing entries C and X, the list is A, C, C, X
  // and becomes A, C, X.
  companies.insert(companies.end(), existingCompanies.begin(), existingCompanies.end());
  SetDeviceCompanies(companies);
  OnDeviceCompaniesUpdated.Invoke();
}

Routine CompaniesManager::SuperDeviceCompaniesLoading() { return LoadAllCompanies(this); }

Routine CompaniesManager::LoadAllCompanies(CompaniesManager* manager) {
  // A team request that finished later would otherwise publish its own list over the complete one.
  manager->StopLoading();
  manager->_signInSession->SetProperty(DEVICE_TEAMS_PROPERTY, TeamsPtr());
  const auto companiesTask = AsTask(manager->_companiesApiClient.GetCompanies());
  co_yield companiesTask.Run();
  manager->SetDeviceCompanies(companiesTask.Result());
}

// Stores the list of companies without duplicates and incomplete companies.
void CompaniesManager::SetDeviceCompanies(const std::vector<CompanyPtr>& companies) {
  // The first of two equal entries wins, which PublishCompanies relies on for its order.
  // Completeness is checked first, because IsSameTeam cannot handle null.
  std::vector<CompanyPtr> completeCompanies;
  for (const CompanyPtr& company : companies)
    if (IsCompanyComplete(company) &&
        std::ranges::none_of(completeCompanies, [&](const CompanyPtr& other) { return IsSameTeam(other, company); }))
      completeCompanies.push_back(company);
  _signInSession->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(completeCompanies));
}

// The vector is the caller's own, but its pointers refer to shared companies. To change an entry,
// replace it with a copy and store the list again.
std::vector<CompanyPtr> CompaniesManager::DeviceCompanies() const {
  std::vector<CompanyPtr> companies;
  _signInSession->TryGetProperty(DEVICE_COMPANIES_PROPERTY, companies);
  return companies;
}

}  // namespace plom
