#include "CompanySelectionMenuController.h"

#include "EngineLog.h"
#include "IdentityManager.h"
#include "Localisation.h"
#include "NotificationManager.h"
#include "Scene.h"

namespace plom {

void CompanySelectionMenuController::OnCreated() {
  CloseButton->Clicked.AddListener(this, [this] { CloseMenuRequested.Invoke(); });
  AddCompanyButton->Clicked.AddListener(this, [this] {
    CompanyAddingRequested.Invoke();
    CloseMenuRequested.Invoke();
  });
}

void CompanySelectionMenuController::Init(bool allowsToAddCompany, bool isClosable,
                                          const Ref<CompanyLogoProvider>& companyLogoProvider) {
  const auto buttons = AddCompanyButtons(companyLogoProvider);
  if (CompaniesSearch) CompaniesSearch->Initialize(buttons);
  CloseButton->Object().SetActive(isClosable);
  const bool canAdd = allowsToAddCompany && SingletonOf<IdentityManager>().GetDeviceRole() == DeviceRole::Device;
  AddCompanyButton->Object().SetActive(canAdd);
  AddCompanyButton->Object().SetAsLastSibling();
}

std::vector<Ref<CompanyButtonController>> CompanySelectionMenuController::AddCompanyButtons(
    const Ref<CompanyLogoProvider>& companyLogoProvider) {
  const std::vector<CompanyPtr> companies = SingletonOf<CompaniesManager>().DeviceCompanies();
  if (companies.empty()) throw std::runtime_error("No companies for the current session");
  std::vector<Ref<CompanyButtonController>> buttons;
  for (const CompanyPtr& company : companies) {
    auto& button = plom::AddCompanyButton(*Container);
    button.Object().SetName(company->Slug + "-" + company->TeamSlug);
    button.CompanySelected.AddListener(this, &CompanySelectionMenuController::Select);
    auto initializing = AsTask(button.InitializeButton(company, companyLogoProvider));
    initializing.ContinueWith([](const Task<>& task) {
      if (task.IsFaulted())
        WriteLog(LogKind::Error, Format("Failed initialize button, with error {0}", MessageOf(task.Exception())));
    });
    RunCoroutine(initializing, *this);
    buttons.push_back(&button);
  }
  return buttons;
}

// The work ends with the menu: whoever closes it meanwhile keeps the company that was active.
void CompanySelectionMenuController::Select(const CompanyPtr& company) {
  if (_selection.IsRunning()) return;
  auto& shade = Container->Ensure<CanvasGroup>();
  shade.Interactable = false;
  auto updating = AsTask(SingletonOf<CompaniesManager>().UpdateActiveCompany(company->Slug, company->TeamSlug));
  updating.ContinueWith([this, &shade](const Task<>& task) {
    shade.Interactable = true;
    if (task.IsFaulted()) {
      WriteException(task.Exception());
      return SingletonOf<NotificationManager>().ShowNotification(NotificationType::Warning,
                                                                 Localise("SystemMessages/request_failed_or_time_out"));
    }
    CompanySelected.Invoke();
    CloseMenuRequested.Invoke();
  });
  _selection = RunCoroutine(updating, *this);
}

}  // namespace plom
