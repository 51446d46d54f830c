#include "CompanySelectionMenuController.h"

#include "EngineLog.h"
#include "IdentityManager.h"
#include "NotifyUser.h"
#include "Refusal.h"
#include "Scene.h"
#include "TapGuard.h"

namespace plom {
namespace {

void ShowFailure(const std::exception_ptr& failure) {
  WriteException(failure);
  try {
    std::rethrow_exception(failure);
  } catch (const CompaniesManager::UnlockFailed&) {  // no message: the user has not opened the phone's lock
  } catch (...) {
    NotifyUser(NotificationType::Warning, "SystemMessages/did_not_work");
  }
}

}  // namespace

void CompanySelectionMenuController::OnCreated() {
  CloseButton->Clicked.AddListener(this, [this] { CloseMenuRequested.Invoke(); });
  AddCompanyButton->Clicked.AddListener(this, [this] {
    CompanyAddingRequested.Invoke();
    CloseMenuRequested.Invoke();
  });
}

void CompanySelectionMenuController::Init(bool allowsToAddCompany, bool isClosable,
                                          const Ref<CompanyLogoProvider>& companyLogoProvider) {
  _companyLogoProvider = companyLogoProvider;
  auto& companies = SingletonOf<CompaniesManager>();
  if (companies.DeviceCompanies().empty()) throw std::runtime_error("No companies for the current session");
  companies.OnDeviceCompaniesUpdated.AddListener(this, &CompanySelectionMenuController::ShowCompanies);
  ShowCompanies();
  CloseButton->Object().SetActive(isClosable);
  _lock = isClosable ? CompaniesManager::Lock::CheckNow : CompaniesManager::Lock::CheckLater;
  const bool canAdd = allowsToAddCompany && SingletonOf<IdentityManager>().GetDeviceRole() == DeviceRole::Device;
  AddCompanyButton->Object().SetActive(canAdd);
}

// Adds rows for newly loaded companies below the existing rows, because the user may be about to tap one of those. The
// button for adding a company moves down. Taps at its old place are ignored for a moment.
void CompanySelectionMenuController::ShowCompanies() {
  if (!_buttons.empty() && AddCompanyButton->Object().IsActive()) {
    const Rectangle last = RectOf(AddCompanyButton->Object()).ScreenRectangle();
    IgnoreLateTap(last.Centre(), glm::length(last.Size()) / 2, 0);
  }
  for (const CompanyPtr& company : SingletonOf<CompaniesManager>().DeviceCompanies()) {
    const std::string name = company->Slug + "-" + company->TeamSlug;
    if (!Container->FindChild(name)) _buttons.emplace_back(&AddRow(company, name));
  }
  AddCompanyButton->Object().SetAsLastSibling();
  if (CompaniesSearch) CompaniesSearch->Initialize(_buttons);
}

CompanyButtonController& CompanySelectionMenuController::AddRow(const CompanyPtr& company, const std::string& name) {
  auto& button = plom::AddCompanyButton(*Container);
  button.Object().SetName(name);
  button.CompanySelected.AddListener(this, &CompanySelectionMenuController::ActivateCompany);
  auto initializing = AsTask(button.InitializeButton(company, _companyLogoProvider));
  initializing.ContinueWith([](const Task<>& task) {
    if (task.IsFaulted())
      WriteLog(LogKind::Error, Format("Failed initialize button, with error {0}", MessageOf(task.Exception())));
  });
  RunCoroutine(initializing, *this);
  return button;
}

// If the user closes the menu before the company is loaded, the previous company stays active.
void CompanySelectionMenuController::ActivateCompany(const CompanyPtr& company) {
  if (_companyActivation.IsRunning()) return;
  auto& rows = Container->GetOrAdd<CanvasGroup>();
  rows.Interactable = false;
  auto updating = AsTask(SingletonOf<CompaniesManager>().UpdateActiveCompany(company->Slug, company->TeamSlug, _lock));
  updating.ContinueWith([this, &rows](const Task<>& task) {
    rows.Interactable = true;
    if (task.IsFaulted()) {
      ShowFailure(task.Exception());
      if (IsRefused(task.Exception())) CompanyAccessRefused.Invoke();
      return;
    }
    CompanySelected.Invoke();
    CloseMenuRequested.Invoke();
  });
  _companyActivation = RunCoroutine(updating, *this);
}

}  // namespace plom
