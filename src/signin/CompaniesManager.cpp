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
constexpr std::string_view DEVICE_TEAMS_PROPERTY = "DeviceTeams";  // with those that are still missing
constexpr double LONGEST_WAIT_FOR_ALL = 60;                        // seconds
constexpr int REQUESTS_AT_A_TIME = 4;

bool IsSame(const CompanyPtr& a, const CompanyPtr& b) { return a->Id == b->Id && a->TeamSlug == b->TeamSlug; }

// After a damaged answer there may be an entry without a name.
bool CanBeOpened(const CompanyPtr& company) {
  return company && !company->Id.IsEmpty() && !company->Slug.empty() && !company->TeamSlug.empty();
}

CompanyPtr ExpectComplete(const CompanyPtr& company) {
  if (!CanBeOpened(company)) throw std::runtime_error("The service answered without a company that can be opened.");
  return company;
}

}  // namespace

struct CompaniesManager::Teams {
  struct Team {
    std::string Company, Slug;
    CompanyPtr Entry;  // once it has come
    bool WasAskedFor = false;
    bool IsRefused = false;
  };
  std::vector<Team> All;            // in the identity's order
  std::deque<std::size_t> Missing;  // asked for one after the other, in a circle
  bool AreOffered = false;

  void Add(const std::string& company, const std::string& slug) {
    const auto isSame = [&](const Team& team) { return team.Company == company && team.Slug == slug; };
    if (!company.empty() && !slug.empty() && std::ranges::none_of(All, isSame)) All.push_back({company, slug});
  }
  bool HaveAllBeenAskedFor() const { return std::ranges::all_of(All, &Team::WasAskedFor); }
  bool HasSome() const {
    return std::ranges::any_of(All, [](const Team& team) { return team.Entry != nullptr; });
  }
};

CompaniesManager::CompaniesManager(const std::string& backendServerUrl, std::shared_ptr<SignInSession> session)
    : _companiesApiClient(backendServerUrl, session),
      _session(std::move(session)),
      _log(LogManager::GetLogger<CompaniesManager>()) {}

// ---- the active one ----

Routine CompaniesManager::UpdateActiveCompany(const std::string& companySlug, const std::string& teamSlug, Lock lock) {
  return FetchAndActivate(this, companySlug, teamSlug, lock);
}

Routine CompaniesManager::FetchAndActivate(CompaniesManager* manager, std::string companySlug, std::string teamSlug,
                                           Lock lock) {
  const auto fetching = AsTask(manager->_companiesApiClient.GetCompany(companySlug, teamSlug));
  co_yield fetching.Run();
  const CompanyPtr company = ExpectComplete(fetching.Result());
  const bool isLocked = company->ApplicationOptions && company->ApplicationOptions->IsLocalAuthenticationEnabled;
  if (isLocked && lock == Lock::CheckNow) {
    const auto opening = AsTask(SingletonOf<LocalAuthentication>().RequestUnlock());
    co_yield opening.Run();
    if (!opening.Result()) throw UnlockFailed("The team stays closed, as the phone's lock was not opened.");
  }
  manager->UpdateActiveCompany(company);
}

void CompaniesManager::UpdateActiveCompany(const CompanyPtr& company) {
  ExpectComplete(company);
  std::vector<CompanyPtr> companies = DeviceCompanies();
  const auto entry = std::ranges::find_if(companies, [&](const CompanyPtr& known) { return IsSame(known, company); });
  if (entry == companies.end()) {
    companies.push_back(company);  // could not be fetched when the list was loaded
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
  _session->Keep();
  TellAboutLayers(*company);
  OnActiveCompanyUpdated.Invoke();
}

void CompaniesManager::TellAboutLayers(const CompanyViewModel& company) {
  _ofMissingLayers.Show(company.Layers.empty() ? Localise("SystemMessages/update_active_company_if_layers_count_zero")
                                               : "");
}

// ---- all that the device may open ----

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
  manager->Ask(teams);
  const double patienceEnds = CurrentClock().MonotonicSeconds() + LONGEST_WAIT_FOR_ALL;
  const Until isDone{[=] {
    return teams->HaveAllBeenAskedFor() || (teams->HasSome() && CurrentClock().MonotonicSeconds() > patienceEnds);
  }};
  co_yield isDone;
  teams->AreOffered = true;
  manager->Offer(*teams, {});
}

void CompaniesManager::Ask(const TeamsPtr& teams) {
  StopLoading();
  teams->Missing.clear();
  for (std::size_t i = 0; i < teams->All.size(); ++i)
    if (!teams->All[i].Entry && !teams->All[i].IsRefused) teams->Missing.push_back(i);
  const std::size_t count = std::min<std::size_t>(teams->Missing.size(), REQUESTS_AT_A_TIME);
  for (std::size_t i = 0; i < count; ++i) _asking.push_back(StartRoutine(AskForTeams(this, teams)));
}

Routine CompaniesManager::AskForTeams(CompaniesManager* manager, TeamsPtr teams) {
  RetryPause pause;
  while (!teams->Missing.empty()) {
    const std::size_t index = teams->Missing.front();
    teams->Missing.pop_front();
    Teams::Team& team = teams->All[index];
    if (!teams->HasSome()) pause.Reset();  // the user is waiting
    if (team.WasAskedFor) co_yield pause.Wait();
    const auto fetching = AsTask(manager->_companiesApiClient.GetCompany(team.Company, team.Slug));
    co_yield fetching.Run();
    try {
      team.Entry = ExpectComplete(fetching.Result());
      pause.Reset();
      if (teams->AreOffered) manager->Offer(*teams, manager->DeviceCompanies());
    } catch (...) {
      const std::exception_ptr failure = std::current_exception();
      if (!team.WasAskedFor) manager->_log->LogErrorFormat("Exception : {0}", MessageOf(failure));
      team.IsRefused = IsRefused(failure);
      if (!team.IsRefused) teams->Missing.push_back(index);
    }
    team.WasAskedFor = true;
  }
}

void CompaniesManager::StopLoading() {
  for (RoutineHandle& asking : _asking) asking.Stop();
  _asking.clear();
}

void CompaniesManager::ResumeLoading() {
  TeamsPtr teams;
  _session->TryGetProperty(DEVICE_TEAMS_PROPERTY, teams);
  if (!teams) return;
  teams->AreOffered = true;
  Ask(teams);
}

// In the identity's order; what only a link has opened comes last. Present entries know their company's latest options.
void CompaniesManager::Offer(const Teams& teams, std::vector<CompanyPtr> present) {
  std::vector<CompanyPtr> companies;
  for (const Teams::Team& team : teams.All) {
    if (!team.Entry) continue;
    const auto known =
        std::ranges::find_if(present, [&](const CompanyPtr& entry) { return IsSame(entry, team.Entry); });
    companies.push_back(known == present.end() ? team.Entry : *known);
  }
  companies.insert(companies.end(), present.begin(), present.end());
  SetDeviceCompanies(companies);
  OnDeviceCompaniesUpdated.Invoke();
}

Routine CompaniesManager::SuperDeviceCompaniesLoading() { return LoadAll(this); }

Routine CompaniesManager::LoadAll(CompaniesManager* manager) {
  manager->StopLoading();
  manager->_session->SetProperty(DEVICE_TEAMS_PROPERTY, TeamsPtr());
  const auto fetching = AsTask(manager->_companiesApiClient.GetCompanies());
  co_yield fetching.Run();
  manager->SetDeviceCompanies(fetching.Result());
}

// Each once, and only what can be opened.
void CompaniesManager::SetDeviceCompanies(const std::vector<CompanyPtr>& companies) {
  std::vector<CompanyPtr> offered;
  for (const CompanyPtr& company : companies)
    if (CanBeOpened(company) &&
        std::ranges::none_of(offered, [&](const CompanyPtr& other) { return IsSame(other, company); }))
      offered.push_back(company);
  _session->SetProperty(DEVICE_COMPANIES_PROPERTY, std::move(offered));
}

std::vector<CompanyPtr> CompaniesManager::DeviceCompanies() const {
  std::vector<CompanyPtr> companies;
  _session->TryGetProperty(DEVICE_COMPANIES_PROPERTY, companies);
  return companies;
}

}  // namespace plom
