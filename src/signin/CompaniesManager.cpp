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
constexpr double MAX_WAIT_FOR_ALL = 60;                            // seconds; after this, one loaded team is enough
constexpr int MAX_PARALLEL_REQUESTS = 4;

bool IsSame(const CompanyPtr& a, const CompanyPtr& b) { return a->Id == b->Id && a->TeamSlug == b->TeamSlug; }

// True if the company has an id, a slug and the slug of its team. A damaged response may lack some of them.
bool IsComplete(const CompanyPtr& company) {
  return company && !company->Id.IsEmpty() && !company->Slug.empty() && !company->TeamSlug.empty();
}

CompanyPtr RequireComplete(const CompanyPtr& company) {
  if (!IsComplete(company)) throw std::runtime_error("The response has no complete company.");
  return company;
}

}  // namespace

struct CompaniesManager::Teams {
  struct Team {
    std::string Company, Slug;
    CompanyPtr Entry;  // empty until it is loaded
    bool WasRequested = false;
    bool IsRefused = false;
  };
  std::vector<Team> All;            // in the order in which the identity lists them
  std::deque<std::size_t> Missing;  // indices in All; failed requests are appended again
  bool IsListPublished = false;

  void Add(const std::string& company, const std::string& slug) {
    const auto isSame = [&](const Team& team) { return team.Company == company && team.Slug == slug; };
    if (!company.empty() && !slug.empty() && std::ranges::none_of(All, isSame)) All.push_back({company, slug});
  }
  bool WereAllRequested() const { return std::ranges::all_of(All, &Team::WasRequested); }
  bool IsAnyLoaded() const {
    return std::ranges::any_of(All, [](const Team& team) { return team.Entry != nullptr; });
  }
};

CompaniesManager::CompaniesManager(const std::string& backendServerUrl, std::shared_ptr<SignInSession> session)
    : _companiesApiClient(backendServerUrl, session),
      _session(std::move(session)),
      _log(LogManager::GetLogger<CompaniesManager>()) {}

// ---- the active company ----

Routine CompaniesManager::UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug, Lock lock) {
  return FetchAndActivate(this, companySlug, teamSlug, lock);
}

Routine CompaniesManager::FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug,
                                           Lock lock) {
  const auto fetching = AsTask(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
  co_yield fetching.Run();
  const CompanyPtr company = RequireComplete(fetching.Result());
  const bool isLocked = company->ApplicationOptions && company->ApplicationOptions->IsLocalAuthenticationEnabled;
  if (isLocked && lock == Lock::CheckNow) {
    const auto opening = AsTask(SingletonOf<LocalAuthentication>().RequestUnlock());
    co_yield opening.Run();
    if (!opening.Result())
      throw UnlockFailed("The team was not opened, because the user has not opened the phone's lock.");
  }
  manager->UpdateActiveCompany(company);
}

void CompaniesManager::UpdateActiveCompany(const CompanyPtr& company) {
  RequireComplete(company);
  std::vector<CompanyPtr> companies = DeviceCompanies();
  const auto entry = std::ranges::find_if(companies, [&](const CompanyPtr& other) { return IsSame(other, company); });
  if (entry == companies.end()) {
    companies.push_back(company);  // adds it, because it was missing when the list was loaded
  } else {
    auto updated = std::make_shared<CompanyViewModel>(**entry);
    updated->ApplicationOptions = company->ApplicationOptions;
    *entry = std::move(updated);
  }

  _session->SetProperty("ActiveCompanyId", company->Id);
  _session->SetProperty("ActiveTeamSlug", company->TeamSlug);
  _session->SetProperty("ActiveTeamName", company->TeamName);
  _session->SetProperty("ActiveCompany", company);
  SetDeviceCompanies(companies);
  _session->Commit();
  UpdateLayersNotice(*company);
  OnActiveCompanyUpdated.Invoke();
}

void CompaniesManager::UpdateLayersNotice(const CompanyViewModel& company) {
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
  for (const std::string& company : companySlugs)
    if (const auto* slugs = FindIn(teamSlugsPerCompany, company))
      for (const std::string& slug : *slugs) teams->Add(company, slug);
  manager->_session->SetProperty(DEVICE_TEAMS_PROPERTY, teams);
  manager->RequestMissingTeams(teams);
  const double deadline = CurrentClock().MonotonicSeconds() + MAX_WAIT_FOR_ALL;
  const Until isDone{[=] {
    return teams->WereAllRequested() || (teams->IsAnyLoaded() && CurrentClock().MonotonicSeconds() > deadline);
  }};
  co_yield isDone;
  teams->IsListPublished = true;
  manager->PublishCompanies(*teams, {});
}

void CompaniesManager::RequestMissingTeams(const TeamsPtr& teams) {
  StopLoading();
  teams->Missing.clear();
  for (std::size_t i = 0; i < teams->All.size(); ++i)
    if (!teams->All[i].Entry && !teams->All[i].IsRefused) teams->Missing.push_back(i);
  const std::size_t count = std::min<std::size_t>(teams->Missing.size(), MAX_PARALLEL_REQUESTS);
  for (std::size_t i = 0; i < count; ++i) _teamRequests.push_back(StartRoutine(RequestTeams(this, teams)));
}

Routine CompaniesManager::RequestTeams(CompaniesManager* manager, TeamsPtr teams) {
  RetryPause pause;
  while (!teams->Missing.empty()) {
    const std::size_t index = teams->Missing.front();
    teams->Missing.pop_front();
    Teams::Team& team = teams->All[index];
    if (!teams->IsAnyLoaded()) pause.Reset();  // keeps the pauses short while the user waits for a first company
    if (team.WasRequested) co_yield pause.Wait();
    const auto fetching = AsTask(manager->_companiesApiClient.GetCompany(team.Company, team.Slug));
    co_yield fetching.Run();
    try {
      team.Entry = RequireComplete(fetching.Result());
      pause.Reset();
      if (teams->IsListPublished) manager->PublishCompanies(*teams, manager->DeviceCompanies());
    } catch (...) {
      const std::exception_ptr failure = std::current_exception();
      if (!team.WasRequested) manager->_log->LogErrorFormat("Exception : {0}", MessageOf(failure));
      team.IsRefused = IsRefused(failure);
      if (!team.IsRefused) teams->Missing.push_back(index);
    }
    team.WasRequested = true;
  }
}

void CompaniesManager::StopLoading() {
  for (RoutineHandle& request : _teamRequests) request.Stop();
  _teamRequests.clear();
}

void CompaniesManager::ResumeLoading() {
  TeamsPtr teams;
  _session->TryGetProperty(DEVICE_TEAMS_PROPERTY, teams);
  if (!teams) return;
  teams->IsListPublished = true;
  RequestMissingTeams(teams);
}

// Publishes the loaded companies in the order in which the identity lists them. Companies that were only opened by a
// link come last. Existing entries stay, because they have the latest options.
void CompaniesManager::PublishCompanies(const Teams& teams, std::vector<CompanyPtr> existing) {
  std::vector<CompanyPtr> companies;
  for (const Teams::Team& team : teams.All) {
    if (!team.Entry) continue;
    const auto found =
        std::ranges::find_if(existing, [&](const CompanyPtr& entry) { return IsSame(entry, team.Entry); });
    companies.push_back(found == existing.end() ? team.Entry : *found);
  }
  companies.insert(companies.end(), existing.begin(), existing.end());
  SetDeviceCompanies(companies);
  OnDeviceCompaniesUpdated.Invoke();
}

Routine CompaniesManager::SuperDeviceCompaniesLoading() { return LoadAllCompanies(this); }

Routine CompaniesManager::LoadAllCompanies(CompaniesManager* manager) {
  manager->StopLoading();
  manager->_session->SetProperty(DEVICE_TEAMS_PROPERTY, TeamsPtr());
  const auto fetching = AsTask(manager->_companiesApiClient.GetCompanies());
  co_yield fetching.Run();
  manager->SetDeviceCompanies(fetching.Result());
}

// Leaves out duplicates and incomplete companies.
void CompaniesManager::SetDeviceCompanies(const std::vector<CompanyPtr>& companies) {
  std::vector<CompanyPtr> completeCompanies;
  for (const CompanyPtr& company : companies)
    if (IsComplete(company) &&
        std::ranges::none_of(completeCompanies, [&](const CompanyPtr& other) { return IsSame(other, company); }))
      completeCompanies.push_back(company);
  _session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(completeCompanies));
}

std::vector<CompanyPtr> CompaniesManager::DeviceCompanies() const {
  std::vector<CompanyPtr> companies;
  _session->TryGetProperty(DEVICE_COMPANIES_PROPERTY, companies);
  return companies;
}

}  // namespace plom
