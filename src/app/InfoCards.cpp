/*
 * Loads the record of the selected placemark or building element and shows it in a card.
 * ShowInfoCard starts the request, PlacemarkLoaded receives the result, CreateInfocard fetches the
 * picture if there is one, and InitializeInfocard opens the card. Both requests take time, so
 * after each the current selection is compared with the record that was asked for, and a stale
 * result is dropped. Closing goes through the selector and the scene's events, and DestroyInfocard
 * removes the card itself.
 */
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

// Returns the record of the selected placemark or element of a building model. Null if nothing is selected.
PlacemarkPtr SelectedRecord() {
  const auto& selector = SingletonOf<IPlacemarkSelector>();
  // A selected placemark takes precedence; the building element is looked up only if there is
  // none.
  if (const PlacemarkRefPtr placemark = selector.GetCurrentPlacemark()) return placemark->PlacemarkViewModel;
  const Ref<PlacemarkController> bimElement = selector.GetCurrentBimModel();
  return bimElement ? bimElement->PlacemarkViewModel : nullptr;
}

// Compares ids instead of pointers, because reloading the scene creates new records.
bool IsSelected(const PlacemarkPtr& placemark) {
  const PlacemarkPtr selectedRecord = SelectedRecord();
  return selectedRecord && selectedRecord->UniqueId() == placemark->UniqueId();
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
  // With nothing selected, CloseInfocard triggers the closing event, so the scene does not stay in
  // the state of an open card.
  if (!selectedRecord) return CloseInfocard();
  // Meshes are treated as elements of a building model and come from another service than
  // placemarks.
  auto recordTask = AsTask(selectedRecord->GeometryType == GeometryType::Mesh ? GetBimElement(selectedRecord)
                                                                              : GetPlacemark(selectedRecord));
  const Ref<ILoaderController> loadingIndicator = &SingletonOf<ILoaderController>();
  recordTask.ContinueWith(
      [this, loaderToken = ShowLoaderUntilReleased(loadingIndicator), selectedRecord](const auto& task) mutable {
        // Releasing the token first ends the loading indicator in every case, even if the result
        // is then dropped as stale or the request has failed.
        loaderToken = nullptr;
        PlacemarkLoaded(task, selectedRecord);
      });
  RunCoroutine(recordTask, *this);
}

RoutineOf<PlacemarkFullPtr> InfoCards::GetPlacemark(PlacemarkPtr selectedRecord) const {
  return _placemarkApiFacade->GetPlacemark(selectedRecord->CompanySlug,
                                           ExecutionContext::Instance().ActiveCompanyTeamSlug(),
                                           selectedRecord->DataSourceSlug, selectedRecord->Id);
}

RoutineOf<PlacemarkFullPtr> InfoCards::GetBimElement(PlacemarkPtr selectedRecord) const {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  const auto bimElementTask = AsTask(
      _bimApiClient->GetElementData(company->Slug, company->TeamSlug, selectedRecord->ExternalId, selectedRecord->Id));
  // The attributes are read from the task's result further down, so the routine waits here until
  // the request has finished.
  co_yield bimElementTask.Run();
  const PlacemarkFullPtr elementRecord = std::make_shared<PlacemarkFullDataViewModel>();
  // The element gets no title of its own, so its id serves as the title as well.
  elementRecord->Id = elementRecord->Title = selectedRecord->Id;
  elementRecord->ExternalId = selectedRecord->ExternalId;
  elementRecord->LayerName = selectedRecord->LayerName;
  elementRecord->GeometryType = GeometryType::Mesh;
  for (const auto& [name, value] : bimElementTask.Result().Attributes)
    elementRecord->DescriptionData.push_back({name, value});
  // An element without attributes gets one explanatory row, so that the card is not empty.
  if (elementRecord->DescriptionData.empty()) {
    elementRecord->DescriptionData.push_back(
        {Localise("MobileInfocard/mobile_infocard_bim_noattributes_attribute_key"),
         Localise("MobileInfocard/mobile_infocard_bim_noattributes_attribute_value")});
    // The substitute header is used only if the layer name is missing too; a known layer name
    // stays.
    if (elementRecord->LayerName.empty())
      elementRecord->LayerName = Localise("MobileInfocard/mobile_infocard_bim_noattributes_header");
  }
  co_yield elementRecord;
}

// Opens the card of the loaded placemark. If loading has failed, reports this and deselects the placemark. Does nothing
// if the placemark is no longer selected.
void InfoCards::PlacemarkLoaded(const Task<PlacemarkFullPtr>& recordTask, const PlacemarkPtr& selectedRecord) {
  // The user may have selected something else during loading. Neither a card nor an error message
  // for the earlier object should appear then.
  if (!IsSelected(selectedRecord)) return;
  if (!recordTask.IsFaulted()) return CreateInfocard(recordTask.Result());
  ReportOutcome(recordTask.Exception(), "", "SystemMessages/create_infocard_failed");
  auto& selector = SingletonOf<IPlacemarkSelector>();
  // Fetched before deselecting, because afterwards the selector no longer returns it. It is null
  // for a building element, which is therefore only deselected and not removed.
  const PlacemarkRefPtr placemark = selector.GetCurrentPlacemark();
  selector.DeselectPlacemark();
  if (placemark && IsRecordDeleted(recordTask.Exception())) RemoveDeletedPlacemark(*placemark);
}

// Called if the placemark was deleted on the server. Removes it from the map and the scene, too.
void InfoCards::RemoveDeletedPlacemark(const PlacemarkRef& placemark) {
  const PlacemarkBaseDataViewModel& record = *placemark.PlacemarkViewModel;
  SingletonOf<Maps>().RemovePlacemark(record.DataSourceId, record.Id);
  auto& placemarksManager = SingletonOf<IPlacemarksManager>();
  placemarksManager.DeletePlacemark(placemark);
  // The layer is reloaded after the deletion, so that it is built without the placemark.
  placemarksManager.ReloadLayer(record.SceneLayer);
}

void InfoCards::CreateInfocard(const PlacemarkFullPtr& placemark) {
  const bool isPermissionsVisible = Main().Allows(Activity::EditingRecords);
  // Without a picture there is nothing to wait for, and the card opens at once.
  if (placemark->Image.empty()) return InitializeInfocard(placemark, nullptr, isPermissionsVisible);
  auto imageTask = AsTask(_placemarkApiFacade->GetPlacemarkImage(placemark->Image));
  const Ref<ILoaderController> loadingIndicator = &SingletonOf<ILoaderController>();
  imageTask.ContinueWith([this, loaderToken = ShowLoaderUntilReleased(loadingIndicator),
                          selectedRecord = SelectedRecord(), placemark,
                          isPermissionsVisible](const auto& task) mutable {
    loaderToken = nullptr;
    // The selection is checked a second time, because it may have changed while the picture was
    // loading.
    if (!IsSelected(selectedRecord)) return;
    // A picture that cannot be loaded does not prevent the card: the user is told, and the card
    // opens as if the placemark had none.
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
  // Removes the card of an earlier selection before its reference is overwritten.
  Destroy(_infoCard);
  auto& card = OpenScreen<MobileInfocardController>(BuildInfocard, "InfoCard");
  _infoCard = &card.Object();
  card.CloseInfocardRequested.AddListener(this, [this] { CloseInfocard(); });
  TriggerEventWhen(card.AdjustmentRequested, MainSceneEvent::AdjustmentRequested);
  // A cancelled adjustment makes the line visible again that HideHighlightedPlacemark may have
  // hidden.
  card.CanselAdjustPlacemarkRequeseted.AddListener(this, [this] { ShowHighlightedPlacemark(); });
  card.DeletePlacemarkEvent.AddListener(&SingletonOf<Maps>(), &Maps::RemovePlacemark);
  card.Initialize(placemark, picture, &SingletonOf<ILoaderController>(), &SingletonOf<IArPlaneDetector>(),
                  Main().Options(), isPermissionsVisible);
}

// Deselects the placemark, which usually triggers the event that closes the card. If nothing is selected, or if the
// placemark is being changed, triggers this event itself.
void InfoCards::CloseInfocard() {
  // Has to come before deselecting, because the line is found through the current selection.
  ShowHighlightedPlacemark();
  auto& selector = SingletonOf<IPlacemarkSelector>();
  // Both conditions are read before deselecting, which can change them. For a selected placemark
  // at rest only the selector is called; during a change the event follows as well.
  const bool isPlacemarkBeingChanged = IsPlacemarkBeingChanged();
  const bool isAnythingSelected = selector.GetCurrentPlacemark() || selector.GetCurrentBimModel();
  if (isAnythingSelected) selector.DeselectPlacemark();
  if (isPlacemarkBeingChanged || !isAnythingSelected) TriggerEvent(MainSceneEvent::CloseInfoCardRequested);
}

void InfoCards::DestroyInfocard() {
  _log->LogInfo("FSM ACTION Hide info card.");
  Destroy(_infoCard);
}

bool InfoCards::IsPlacemarkBeingChanged() const {
  // Without a card the result is false, and the controller is not asked.
  return _infoCard && _infoCard->Get<MobileInfocardController>()->IsRecordBeingChanged();
}

void InfoCards::CallMethodOfSelectedLine(void (PlacemarkController::*method)()) const {
  const PlacemarkRefPtr selectedPlacemark = SingletonOf<IPlacemarkSelector>().GetCurrentPlacemark();
  // A selected placemark may have no controller, and then there is no line to call. Elements of
  // building models are not considered here, because only the current placemark is read.
  if (!selectedPlacemark || !selectedPlacemark->PlacemarkController) return;
  if (selectedPlacemark->PlacemarkViewModel->GeometryType == GeometryType::Line)
    (selectedPlacemark->Placemark().Get<PlacemarkController>()->*method)();
}

}  // namespace plom
