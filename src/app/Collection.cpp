#include "Collection.h"

#include "AppSettings.h"
#include "Corrections.h"
#include "IPlacemarkSelector.h"
#include "Localisation.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {
namespace {

std::string SelectedId() {
  const PlacemarkRefPtr selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  return selected ? selected->UniquePerCompanyId() : "";
}

void ShowError(const char* term) {
  SingletonOf<INotificationManager>().ShowNotification(NotificationType::Error, Localise(term));
}

}  // namespace

void Collection::OnCreated() {
  const auto services = SceneObject::Create("Records");
  _templates = &services->Add<TemplatesCacheProvider>();
  _placemarkApiFacade =
      &services->Add<PlacemarkApiFacade>(AppSettings::Instance().BackendServerUrl, SessionProperties());
}

// ---- new placemarks ----

void Collection::LoadTemplatesCacheForCompany() {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  if (!_templates->IsTemplatesLoaded(*company))
    RunCoroutine(AsTask(_templates->GetTemplatesForCompany(*company)), *this);
}

void Collection::ShowDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Show data collection screen.");
  Destroy(_dataCollectionMenu);
  auto& menu = OpenScreen<DataCollectionMenuController>(BuildDataCollectionMenu, "DataCollection");
  _dataCollectionMenu = &menu.Object();
  menu.DataCollectionCloseRequested.AddListener(this,
                                                [this] { TriggerEvent(MainSceneEvent::CloseDataCollectionRequested); });
  menu.Initialize(*_templates, FindComponent<ILoaderController>(), Main().Options(), FindComponent<IArPlaneDetector>());
  auto& corrections = SingletonOf<Corrections>();
  menu.ShowAccuracy(corrections.Wrapper(), corrections.BubbleState());
}

void Collection::HideDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Hide add placemark screen.");
  Destroy(_dataCollectionMenu);
}

// ---- the info card ----

void Collection::ShowInfoCard() {
  _log->LogInfo("FSM ACTION Show info card.");
  const PlacemarkRefPtr selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  if (!selected) {
    Missing("the card of a model's part");
    return CloseInfocard();
  }
  const PlacemarkBaseDataViewModel& placemark = *selected->PlacemarkViewModel;
  auto loading = AsTask(_placemarkApiFacade->GetPlacemark(placemark.CompanySlug,
                                                          ExecutionContext::Instance().ActiveCompanyTeamSlug(),
                                                          placemark.DataSourceSlug, placemark.Id));
  const Ref<ILoaderController> loader = FindComponent<ILoaderController>();
  loading.ContinueWith([this, overlay = HoldOverlay(loader), id = SelectedId()](const auto& task) mutable {
    overlay = nullptr;
    PlacemarkLoaded(task, id);
  });
  RunCoroutine(loading, *this);
}

// Something else may have been selected since.
void Collection::PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const std::string& selectedId) {
  if (selectedId != SelectedId()) return;
  if (!loading.IsFaulted() && loading.Result()) return CreateInfocard(loading.Result());
  ShowError("SystemMessages/create_infocard_failed");
  SingletonOf<IPlacemarkSelector>().DeselectPlacemark();
}

void Collection::CreateInfocard(const PlacemarkFullPtr& placemark) {
  const bool isPermissionsVisible = Main().CurrentState() == MainSceneState::Scene;
  if (placemark->Image.empty()) return InitializeInfocard(placemark, nullptr, isPermissionsVisible);
  auto loading = AsTask(_placemarkApiFacade->GetPlacemarkImage(placemark->Image));
  const Ref<ILoaderController> loader = FindComponent<ILoaderController>();
  loading.ContinueWith([this, overlay = HoldOverlay(loader), id = SelectedId(), placemark,
                        isPermissionsVisible](const auto& task) mutable {
    overlay = nullptr;
    if (id != SelectedId()) return;
    if (task.IsFaulted()) {
      ShowError("SystemMessages/loading_infocard_image_failed");
      _log->LogException(task.Exception());
    }
    InitializeInfocard(placemark, task.IsFaulted() ? nullptr : task.Result(), isPermissionsVisible);
  });
  RunCoroutine(loading, *this);
}

void Collection::InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture,
                                    bool isPermissionsVisible) {
  Destroy(_infoCard);
  auto& card = OpenScreen<MobileInfocardController>(BuildInfocard, "InfoCard");
  _infoCard = &card.Object();
  card.CloseInfocardRequested.AddListener(this, [this] { CloseInfocard(); });
  card.AdjustmentRequested.AddListener(this, [this] { TriggerEvent(MainSceneEvent::AdjustmentRequested); });
  card.CanselAdjustPlacemarkRequeseted.AddListener(this, [this] { ShowHighlightedPlacemark(); });
  card.Initialize(placemark, picture, FindComponent<ILoaderController>(), FindComponent<IArPlaneDetector>(),
                  Main().Options(), isPermissionsVisible);
}

// Ending the selection closes the card.
void Collection::CloseInfocard() {
  ShowHighlightedPlacemark();
  auto& selector = SingletonOf<IPlacemarkSelector>();
  if (selector.GetCurrentPlacemark() || selector.GetCurrentBimModel())
    selector.DeselectPlacemark();
  else
    TriggerEvent(MainSceneEvent::CloseInfoCardRequested);
}

void Collection::DestroyInfocard() {
  _log->LogInfo("FSM ACTION Hide info card.");
  Destroy(_infoCard);
}

void Collection::HighlightLine(void (PlacemarkController::*change)()) const {
  const PlacemarkRefPtr selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  if (!selected || !selected->PlacemarkController) return;
  if (selected->PlacemarkViewModel->GeometryType == GeometryType::Line)
    (selected->Placemark().Get<PlacemarkController>()->*change)();
}

}  // namespace plom
