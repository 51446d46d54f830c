#include "MobileInfocardController.h"

#include "DataCollectionUtils.h"
#include "IPlacemarkSelector.h"
#include "IPlacemarksManager.h"
#include "IUserLocationManager.h"
#include "NotifyUser.h"
#include "PlacedGeometry.h"
#include "Refusal.h"
#include "Screens.h"
#include "ShownHeights.h"
#include "VectorExtensions.h"

namespace plom {

void MobileInfocardController::OnCreated() {
  Preview->EditRequested.AddListener(this, &MobileInfocardController::OnEditButtonClick);
  Preview->DeletionConfirmed.AddListener(this, &MobileInfocardController::DeletePlacemark);
  Preview->OnPreviewClosed.AddListener(this, [this] { Enter(State::Exit); });
  CancelButton->Clicked.AddListener(this, [this] {
    if (!HasUnsavedChanges()) return OnAdjustmentCanceled();
    Placement->Dialog->AskToDiscard([this] { OnAdjustmentCanceled(); });
  });
  Placement->PlacemarkCreationRequested.AddListener(this, &MobileInfocardController::UpdatePlacemarkDataIfChanged);
  Placement->AboveKeyboardField->FieldReplaced.AddListener(
      this, [this](bool isReplaced) { CancelButton->Object().SetActive(!isReplaced); });
}

void MobileInfocardController::OnDisabled() { DataCollectionUtils::ShowPlacementSurfaces(_arPlaneDetector, false); }

void MobileInfocardController::OnDestroyed() {
  auto* const placemarks = FindComponent<IPlacemarksManager>();
  if (_sending.IsInProgress() && placemarks)
    placemarks->ReloadLayer(_placemark->SceneLayer);  // the change may be stored, but nothing will handle the response
}

void MobileInfocardController::Initialize(
    const PlacemarkFullPtr& placemark, const TexturePtr& picture, const Ref<ILoaderController>& loader,
    const Ref<IArPlaneDetector>& arPlaneDetector,
    const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager, bool isPermissionsVisible) {
  _placemark = std::make_shared<PlacemarkFullDataViewModel>(*placemark);
  _placemark->Geometry = CopyOf(placemark->Geometry);
  _loader = loader;
  _arPlaneDetector = arPlaneDetector;
  _options = applicationOptionsManager;
  Preview->Init(*_placemark, picture, isPermissionsVisible);
  Enter(State::Infocard);
}

void MobileInfocardController::Enter(State state) {
  if (state != _state) _log->LogInfoFormat("FSM. Transit to state {0}.", state);
  _state = state;
  if (state == State::Infocard)
    Preview->EnableInfocard();
  else
    Preview->DisableInfocard();
  if (state != State::Adjustment) Placement->Dispose();
  CancelButton->Object().SetActive(state == State::Adjustment);
  DataCollectionUtils::ShowPlacementSurfaces(_arPlaneDetector, state == State::Adjustment);
  if (state == State::Exit) CloseInfocardRequested.Invoke();
}

FeatureLayerAddress MobileInfocardController::Layer() const {
  return {_placemark->CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(), _placemark->DataSourceSlug,
          _placemark->FeatureLayerConfigurationId};
}

// Returns the placemark in the scene, or null. Searches for it each time, as the scene may have been reloaded.
PlacemarkRefPtr MobileInfocardController::CurrentPlacemark() const {
  return SingletonOf<IPlacemarksManager>().FindPlacemarkRef(_placemark->DataSourceId, _placemark->Id);
}

Vector3 MobileInfocardController::GetPointRelatedSurface(const Vector3& position) const {
  const PlacemarkRefPtr placemark = CurrentPlacemark();
  const auto& scene = SingletonOf<ISceneReferenceFrame>();
  const ISurfacePointDetector& surface = placemark && placemark->IsAbsoluteElevation
                                             ? static_cast<const ISurfacePointDetector&>(scene.GetEllipsoid())
                                             : scene.GetLandscape();
  const auto surfacePoint = surface.FindSurfacePoint(position);
  return surfacePoint ? position + UP * surfacePoint->y : position;
}

// ---- opening the form ----

float MobileInfocardController::GetDistanceToPlacemark(const PlacemarkRef& placemark) const {
  const Vector3 camera = SkipY(MainCamera().Position());
  if (PlacedObjectType(*_placemark) == ObjectType::Point)
    return glm::distance(camera, SkipY(placemark.Placemark().Position()));
  float nearestDistance = MAX_INTERACTION_DISTANCE + 1;
  if (const auto* line = dynamic_cast<const LineGeometry*>(_placemark->Geometry.get()))
    for (const PointGeometry& point : line->Points) {
      const Vector3 vertex =
          SingletonOf<ISceneReferenceFrame>().GeoCoordinateToWorld({point.Latitude, point.Longitude});
      nearestDistance = std::min(nearestDistance, glm::distance(camera, SkipY(vertex)));
    }
  return nearestDistance;
}

// Asks the user to go nearer to the object or, for a line, to one of its vertices. The form opens only near them.
void MobileInfocardController::NotifyTooFar() const {
  const bool isLine = PlacedObjectType(*_placemark) == ObjectType::Line;
  NotifyUser(NotificationType::Warning,
             isLine ? "InfoCard/edit_at_a_corner" : "SystemMessages/placemark_adjust_placing_on_far_distance");
}

void MobileInfocardController::OnEditButtonClick() {
  if (const PlacemarkRefPtr placemark = CurrentPlacemark()) {  // otherwise, the reload shows if the record was deleted
    const float distance = GetDistanceToPlacemark(*placemark);
    _log->LogWarningFormat("Distance to placemark {0}", distance);
    if (distance > MAX_INTERACTION_DISTANCE) return NotifyTooFar();
  }
  auto loading = AsTask(LoadFormData());
  loading.ContinueWith([this, overlay = ShowLoaderUntilReleased(_loader)](const auto& task) mutable {
    overlay = nullptr;
    OnFormDataLoaded(task);
  });
  RunCoroutine(loading, *this);
}

// Loads the attributes' descriptions, and the current record: a colleague may have changed it since the card was
// opened. Does not reload the record while this card is saving changes, as they are newer.
RoutineOf<JsonMap<AttributeInfoViewModel>> MobileInfocardController::LoadFormData() {
  const PlacemarkApiFacade& facade = SingletonOf<PlacemarkApiFacade>();
  const auto infos = AsTask(facade.GetAttributesInfos(Layer()));
  if (!_sending.IsInProgress()) {
    const auto reload = AsTask(facade.ReloadPlacemark(Layer(), _placemark->Id));
    RunCoroutine(reload, *this);
    co_yield infos.Run();
    const Until isReloaded{[reload] { return reload.IsCompleted(); }};
    co_yield isReloaded;
    UpdateRecord(*reload.Result());
  } else {
    co_yield infos.Run();
  }
  co_yield infos.Result();
}

void MobileInfocardController::OnFormDataLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading) {
  try {
    const JsonMap<AttributeInfoViewModel> infos = loading.Result();
    const PlacemarkRefPtr placemark = CurrentPlacemark();
    if (_state != State::Infocard) return;
    if (!placemark) return NotifyTooFar();
    OpenForm(*placemark, infos);
    Enter(State::Adjustment);
    AdjustmentRequested.Invoke();
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    _log->LogException(failure);
    Placement->Dispose();
    ReportOutcome(failure, "", "InfoCard/attributes_failed");
    if (IsRecordDeleted(failure)) OnRecordDeleted();
  }
}

// Opens the form with the record's values. While changes are being saved, the form starts with the changed values.
void MobileInfocardController::OpenForm(const PlacemarkRef& placemark,
                                        const JsonMap<AttributeInfoViewModel>& attributesInfos) {
  const bool isBeingSaved = _existingObject && _sending.IsInProgress();
  const PlacemarkFullPtr shownRecord = isBeingSaved ? _existingObject->WithChanges(_submittedForm) : _placemark;
  PlacemarkInitializationViewModel model = CreateInitializationModel(placemark, shownRecord, attributesInfos);
  Placement->Enable();
  Placement->Initialize(model, GisSymbolOf(*_placemark), _options, _arPlaneDetector);
  _isSubmitted = false;
  if (isBeingSaved) return;
  model.FullDataViewModel = _placemark;
  _existingObject.emplace(model, Placement->Attributes->GetAttributes(), CopyOf(_placemark->Geometry));
}

PlacemarkInitializationViewModel MobileInfocardController::CreateInitializationModel(
    const PlacemarkRef& placemark, const PlacemarkFullPtr& shownRecord,
    const JsonMap<AttributeInfoViewModel>& attributesInfos) const {
  const std::vector<PointGeometry> points = PointsOf(shownRecord->Geometry);
  if (points.empty())
    throw std::invalid_argument(Format("Placemark with type {0} is unsupported", _placemark->GeometryType));
  const bool isAbsolute = placemark.IsAbsoluteElevation;
  const bool isExternal = _options->GetOptions().GnssMode == GnssMode::ExternalOnly;
  const PointGeometry& lastVertex = points.back();
  const auto* line = dynamic_cast<const LineGeometry*>(shownRecord->Geometry.get());
  const double altitude = line ? ShownHeights(*shownRecord, *line).back() : ShownHeight(*shownRecord, lastVertex);
  InitialData initialData{
      {lastVertex.Latitude, lastVertex.Longitude, altitude}, isAbsolute, isExternal && isAbsolute, {}};
  initialData.InitialPosition = SingletonOf<ISceneReferenceFrame>().GeoCoordinateToWorld(
      isAbsolute ? initialData.InialLocation : GeoCoordinate(lastVertex.Latitude, lastVertex.Longitude));

  const auto newRecord = std::make_shared<PlacemarkFullDataViewModel>(*shownRecord);
  newRecord->Geometry = CopyOf(shownRecord->Geometry);
  PlacemarkInitializationViewModel model{.FullDataViewModel = newRecord,
                                         .AttributesInfos = attributesInfos,
                                         .HeaderText = _placemark->ValidateHeaderText(),
                                         .FeatureLayerConfigurationId = _placemark->FeatureLayerConfigurationId,
                                         .DataSourceId = _placemark->DataSourceId,
                                         .CompanyId = _placemark->CompanyId,
                                         .CompanySlug = _placemark->CompanySlug,
                                         .DataSourceSlug = _placemark->DataSourceSlug,
                                         .InitialPointData = initialData,
                                         .KeepsRecordedHeights = !isAbsolute,
                                         .IsExistingObject = true};
  if (isExternal) model.ReadGnssData = DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>());
  return model;
}

// True if the form differs from the values that the server has confirmed. False if the record was deleted.
bool MobileInfocardController::HasUnsavedChanges() const {
  const auto form = Placement->Content();
  return !_isRecordDeleted && !(form && _existingObject->Matches(*form));
}

void MobileInfocardController::OnAdjustmentCanceled() {
  if (_state != State::Adjustment) return;
  _sending.CancelPending();
  CanselAdjustPlacemarkRequeseted.Invoke();
  if (_isRecordDeleted) return Enter(State::Exit);
  Preview->ShowRows(_placemark->DescriptionData);  // some changes may have been saved
  Enter(State::Infocard);
}

// ---- closing the form ----

// Saves the form's changes. If some cannot be saved, the form opens again, and the next attempt sends them.
void MobileInfocardController::UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto) {
  Placement->Disable();
  CancelButton->Object().SetActive(false);
  _submittedForm = dto;
  _isDeletionRequested = false;
  if (!std::exchange(_isSubmitted, true) && _existingObject->Matches(dto))
    NotifyUser(NotificationType::Info, "InfoCard/unchanged");
  _sending.Send({.Begin = [this, dto] { return _existingObject->SaveChanges(_sending, dto); },
                 .OnStored = [this] { CloseIfAllIsStored(); },
                 .ReopenForm = [this] { ReopenForm(); },
                 .OnStale = [this] { ReloadLayer(); }});
}

// Closes the card if the open form has no unsaved changes. After a late response, the user may have changed the form
// again, closed it, or opened it anew. In these cases, the card stays open.
void MobileInfocardController::CloseIfAllIsStored() {
  if (_state != State::Adjustment) return Preview->ShowRows(_placemark->DescriptionData);
  const auto form = Placement->Content();
  if (_isSubmitted && form && _existingObject->Matches(*form)) Enter(State::Exit);
}

// Shows the form again if it is open. If the user has already returned to the record's values, shows these instead.
void MobileInfocardController::ReopenForm() {
  if (_state == State::Infocard) Preview->EnableInfocard();
  if (_state != State::Adjustment) return;
  Placement->Enable();
  CancelButton->Object().SetActive(true);
}

// Reloads the record and its layer.
void MobileInfocardController::ReloadLayer() {
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  _recheckRoutine.Stop();
  _recheckRoutine = StartRoutine(RecheckRecord());
}

// Reloads the record several times, as the server may store a change late. Ignores responses while a change is sent.
Routine MobileInfocardController::RecheckRecord() {
  const PlacemarkApiFacade& facade = SingletonOf<PlacemarkApiFacade>();
  for (const double pauseSeconds : RECHECK_DELAYS_SECONDS) {
    if (pauseSeconds > 0) co_yield Seconds{pauseSeconds};
    const auto reload = AsTask(facade.ReloadPlacemark(Layer(), _placemark->Id));
    co_yield reload.Run();
    if (_sending.IsInProgress()) continue;
    if (IsRecordDeleted(reload.Exception())) {
      const std::exception_ptr failureToReport = _isDeletionRequested ? nullptr : reload.Exception();
      ReportOutcome(failureToReport, "SystemMessages/placemark_deletion_success", "");
      OnRecordDeleted();
      co_return;
    }
    if (reload.IsFaulted()) continue;
    const std::vector<KeyValue> shownRows = _placemark->DescriptionData;
    UpdateRecord(*reload.Result());
    if (_state == State::Infocard && _placemark->DescriptionData != shownRows)
      Preview->ShowRows(_placemark->DescriptionData);
    if (_state != State::Adjustment) continue;
    const auto infos = AsTask(facade.GetAttributesInfos(Layer()));  // the office may have removed an attribute
    co_yield infos.Run();
    const bool isFormOpen = _state == State::Adjustment && !_sending.IsInProgress();
    if (isFormOpen && !infos.IsFaulted()) Placement->UpdateAttributes(infos.Result(), *_placemark);
  }
}

// Called if the server no longer has the record. An open form stays, so that the user's input is not lost.
void MobileInfocardController::OnRecordDeleted() {
  RemoveFromScene();
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  _isRecordDeleted = _state == State::Adjustment;
  if (!_isRecordDeleted) Enter(State::Exit);
}

void MobileInfocardController::UpdateRecord(const PlacemarkFullDataViewModel& record) {
  *_placemark = record;
  _placemark->Geometry = CopyOf(record.Geometry);
  ReloadIfMoved(record);
}

// ---- deletion ----

void MobileInfocardController::DeletePlacemark() {
  _isDeletionRequested = true;
  Preview->DisableInfocard();
  _sending.Send({.Begin =
                     [this] {
                       return _sending.ReportOutcomeOf(DeleteFromServer(), "SystemMessages/placemark_deletion_success",
                                                       "SystemMessages/placemark_deletion_failed");
                     },
                 .OnStored = [this] { Enter(State::Exit); },
                 .ReopenForm = [this] { ReopenForm(); },
                 .OnStale = [this] { ReloadLayer(); }});
}

Routine MobileInfocardController::DeleteFromServer() {
  const Routine deleting = SingletonOf<PlacemarkApiFacade>().DeletePlacemark(Layer(), _placemark->Id);
  co_yield deleting;
  RemoveFromScene();
}

void MobileInfocardController::RemoveFromScene() {
  DeletePlacemarkEvent.Invoke(_placemark->DataSourceId, _placemark->Id);
  if (const PlacemarkRefPtr placemark = CurrentPlacemark())
    SingletonOf<IPlacemarksManager>().DeletePlacemark(*placemark);
}

void BuildInfocard(SceneObject& root) {
  auto& card = root.Add<MobileInfocardController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  card.Placement = &AddPlacementScreen(root, screen);
  card.Preview = &AddInfoCard(screen, card.Placement->Dialog);
  card.CancelButton = &AddCloseButtonOverScene(screen);
}

}  // namespace plom
