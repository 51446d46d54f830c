#include "InfoCards.h"

#include "AppSettings.h"
#include "IPlacemarkSelector.h"
#include "Localisation.h"
#include "Maps.h"
#include "MobileInfocardController.h"
#include "MobileMainSceneManager.h"
#include "NotifyUser.h"
#include "Refusal.h"
#include "Scene.h"
#include "Screens.h"
#include "Sending.h"

namespace plom {
namespace {

// Returns the record of the selected placemark or model element. Null if there is none.
PlacemarkPtr SelectedRecord() {
  const auto& selector = SingletonOf<IPlacemarkSelector>();
  if (const PlacemarkRefPtr placemark = selector.GetCurrentPlacemark()) return placemark->PlacemarkViewModel;
  const Ref<PlacemarkController> part = selector.GetCurrentBimModel();
  return part ? part->PlacemarkViewModel : nullptr;
}

// Compares the ids, because the scene may have been reloaded and has new records then.
bool IsSelected(const PlacemarkPtr& placemark) {
  const PlacemarkPtr selected = SelectedRecord();
  return selected && selected->UniqueId() == placemark->UniqueId();
}

}  // namespace

void InfoCards::OnCreated() {
  _placemarkApiFacade = &SceneObject::Create("Records")->Add<PlacemarkApiFacade>(
      AppSettings::Instance().BackendServerUrl, SessionProperties());
  _bimApiClient = std::make_unique<BimApiClient>(AppSettings::Instance().BackendServerUrl, SessionProperties());
}

void InfoCards::ShowInfoCard() {
  _log->LogInfo("FSM ACTION Show info card.");
  const PlacemarkPtr selectedRecord = SelectedRecord();
  if (!selectedRecord) return CloseInfocard();
  auto recordTask = AsTask(selectedRecord->GeometryType == GeometryType::Mesh ? GetBimElement(selectedRecord)
                                                                              : GetPlacemark(selectedRecord));
  const Ref<ILoaderController> loader = &SingletonOf<ILoaderController>();
  recordTask.ContinueWith([this, overlay = ShowLoaderUntilReleased(loader), selectedRecord](const auto& task) mutable {
    overlay = nullptr;
    PlacemarkLoaded(task, selectedRecord);
  });
  RunCoroutine(recordTask, *this);
}

RoutineOf<PlacemarkFullPtr> InfoCards::GetPlacemark(PlacemarkPtr selected) const {
  return _placemarkApiFacade->GetPlacemark(selected->CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(),
                                           selected->DataSourceSlug, selected->Id);
}

RoutineOf<PlacemarkFullPtr> InfoCards::GetBimElement(PlacemarkPtr selected) const {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto elementTask =
      AsTask(_bimApiClient->GetElementData(company->Slug, company->TeamSlug, selected->ExternalId, selected->Id));
  co_yield elementTask.Run();
  const PlacemarkFullPtr record = std::make_shared<PlacemarkFullDataViewModel>();
  record->Id = record->Title = selected->Id;
  record->ExternalId = selected->ExternalId;
  record->LayerName = selected->LayerName;
  record->GeometryType = GeometryType::Mesh;
  for (const auto& [name, value] : elementTask.Result().Attributes) record->DescriptionData.push_back({name, value});
  if (record->DescriptionData.empty()) {
    record->DescriptionData.push_back({Localise("MobileInfocard/mobile_infocard_bim_noattributes_attribute_key"),
                                       Localise("MobileInfocard/mobile_infocard_bim_noattributes_attribute_value")});
    if (record->LayerName.empty())
      record->LayerName = Localise("MobileInfocard/mobile_infocard_bim_noattributes_header");
  }
  co_yield record;
}

// Opens the card of the loaded placemark or reports the failure, if the placemark is still selected.
void InfoCards::PlacemarkLoaded(const Task<PlacemarkFullPtr>& loading, const PlacemarkPtr& selected) {
  if (!IsSelected(selected)) return;
  if (!loading.IsFaulted()) return CreateInfocard(loading.Result());
  ReportOutcome(loading.Exception(), "", "SystemMessages/create_infocard_failed");
  auto& selector = SingletonOf<IPlacemarkSelector>();
  const PlacemarkRefPtr placemark = selector.GetCurrentPlacemark();
  selector.DeselectPlacemark();
  if (placemark && IsRecordDeleted(loading.Exception())) RemoveDeletedPlacemark(*placemark);
}

// A colleague has deleted the placemark on the server. Removes it from the map and the scene, too.
void InfoCards::RemoveDeletedPlacemark(const PlacemarkRef& placemark) {
  const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
  SingletonOf<Maps>().RemovePlacemark(record.DataSourceId, record.Id);
  auto& placemarks = SingletonOf<IPlacemarksManager>();
  placemarks.DeletePlacemark(placemark);
  placemarks.ReloadLayer(record.SceneLayer);
}

void InfoCards::CreateInfocard(const PlacemarkFullPtr& placemark) {
  const bool isPermissionsVisible = Main().Allows(Activity::EditingRecords);
  if (placemark->Image.empty()) return InitializeInfocard(placemark, nullptr, isPermissionsVisible);
  auto imageTask = AsTask(_placemarkApiFacade->GetPlacemarkImage(placemark->Image));
  const Ref<ILoaderController> loader = &SingletonOf<ILoaderController>();
  imageTask.ContinueWith([this, overlay = ShowLoaderUntilReleased(loader), selected = SelectedRecord(), placemark,
                          isPermissionsVisible](const auto& task) mutable {
    overlay = nullptr;
    if (!IsSelected(selected)) return;
    if (task.IsFaulted()) {
      NotifyUser(NotificationType::Error, "SystemMessages/loading_infocard_image_failed");
      _log->LogException(task.Exception());
    }
    InitializeInfocard(placemark, task.IsFaulted() ? nullptr : task.Result(), isPermissionsVisible);
  });
  RunCoroutine(imageTask, *this);
}

void InfoCards::InitializeInfocard(const PlacemarkFullPtr& placemark, const TexturePtr& picture,
                                   bool isPermissionsVisible) {
  Destroy(_infoCard);
  auto& card = OpenScreen<MobileInfocardController>(BuildInfocard, "InfoCard");
  _infoCard = &card.Object();
  card.CloseInfocardRequested.AddListener(this, [this] { CloseInfocard(); });
  TriggerOn(card.AdjustmentRequested, MainSceneEvent::AdjustmentRequested);
  card.CanselAdjustPlacemarkRequeseted.AddListener(this, [this] { ShowHighlightedPlacemark(); });
  card.DeletePlacemarkEvent.AddListener(&SingletonOf<Maps>(), &Maps::RemovePlacemark);
  card.Initialize(placemark, picture, &SingletonOf<ILoaderController>(), &SingletonOf<IArPlaneDetector>(),
                  Main().Options(), isPermissionsVisible);
}

// Deselects the placemark, which usually closes the card. If nothing is selected or the placemark is being changed, the
// card would stay open, so the event that closes it is triggered here.
void InfoCards::CloseInfocard() {
  ShowHighlightedPlacemark();
  auto& selector = SingletonOf<IPlacemarkSelector>();
  const bool isBeingChanged = IsPlacemarkBeingChanged();
  const bool isSelected = selector.GetCurrentPlacemark() || selector.GetCurrentBimModel();
  if (isSelected) selector.DeselectPlacemark();
  if (isBeingChanged || !isSelected) TriggerEvent(MainSceneEvent::CloseInfoCardRequested);
}

void InfoCards::DestroyInfocard() {
  _log->LogInfo("FSM ACTION Hide info card.");
  Destroy(_infoCard);
}

bool InfoCards::IsPlacemarkBeingChanged() const {
  return _infoCard && _infoCard->Get<MobileInfocardController>()->IsBeingChanged();
}

void InfoCards::ChangeHighlight(void (PlacemarkController::*change)()) const {
  const PlacemarkRefPtr selected = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  if (!selected || !selected->PlacemarkController) return;
  if (selected->PlacemarkViewModel->GeometryType == GeometryType::Line)
    (selected->Placemark().Get<PlacemarkController>()->*change)();
}

}  // namespace plom
