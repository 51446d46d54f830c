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
    if (!IsAnythingUnsaved()) return OnAdjustmentCanceled();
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
    placemarks->ReloadLayer(_placemark->SceneLayer);  // nobody waits for its answer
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

// The scene may have been loaded anew since the card was opened, and something else may be selected by now.
PlacemarkRefPtr MobileInfocardController::CurrentPlacemark() const {
  return SingletonOf<IPlacemarksManager>().FindPlacemarkRef(_placemark->DataSourceId, _placemark->Id);
}

Vector3 MobileInfocardController::GetPointRelatedSurface(const Vector3& position) const {
  const PlacemarkRefPtr placemark = CurrentPlacemark();
  const auto& scene = SingletonOf<ISceneReferenceFrame>();
  const ISurfacePointDetector& ground = placemark && placemark->IsAbsoluteElevation
                                            ? static_cast<const ISurfacePointDetector&>(scene.GetEllipsoid())
                                            : scene.GetLandscape();
  const auto below = ground.FindSurfacePoint(position);
  return below ? position + UP * below->y : position;
}

// ---- an adjustment begins ----

float MobileInfocardController::GetDistanceToPlacemark(const PlacemarkRef& placemark) const {
  const Vector3 camera = SkipY(MainCamera().Position());
  if (PlacedObjectType(*_placemark) == ObjectType::Point)
    return glm::distance(camera, SkipY(placemark.Placemark().Position()));
  float nearest = MAX_INTERACTION_DISTANCE + 1;
  if (const auto* line = dynamic_cast<const LineGeometry*>(_placemark->Geometry.get()))
    for (const PointGeometry& point : line->Points) {
      const Vector3 vertex = SingletonOf<ISceneReferenceFrame>().PointOf({point.Latitude, point.Longitude});
      nearest = std::min(nearest, glm::distance(camera, SkipY(vertex)));
    }
  return nearest;
}

// The form stays open on the way from a pipe's corner to where one is missing.
void MobileInfocardController::TellThatItIsTooFar() const {
  const bool isLine = PlacedObjectType(*_placemark) == ObjectType::Line;
  NotifyUser(NotificationType::Warning,
             isLine ? "InfoCard/edit_at_a_corner" : "SystemMessages/placemark_adjust_placing_on_far_distance");
}

void MobileInfocardController::OnEditButtonClick() {
  if (const PlacemarkRefPtr placemark = CurrentPlacemark()) {  // else it may be gone: the record tells
    const float distance = GetDistanceToPlacemark(*placemark);
    _log->LogWarningFormat("Distance to placemark {0}", distance);
    if (distance > MAX_INTERACTION_DISTANCE) return TellThatItIsTooFar();
  }
  auto loading = AsTask(ReadForForm());
  loading.ContinueWith([this, overlay = ShowLoaderWhileHeld(_loader)](const auto& task) mutable {
    overlay = nullptr;
    AttributesLoaded(task);
  });
  RunCoroutine(loading, *this);
}

// The attributes' descriptions, and the record as it is by now: a colleague may have changed it since the card was
// opened. What is being saved from here is newer still.
RoutineOf<JsonMap<AttributeInfoViewModel>> MobileInfocardController::ReadForForm() {
  const PlacemarkApiFacade& facade = SingletonOf<PlacemarkApiFacade>();
  const auto infos = AsTask(facade.GetAttributesInfos(Layer()));
  if (!_sending.IsInProgress()) {
    const auto reading = AsTask(facade.ReloadPlacemark(Layer(), _placemark->Id));
    RunCoroutine(reading, *this);
    co_yield infos.Run();
    const Until isRead{[reading] { return reading.IsCompleted(); }};
    co_yield isRead;
    TakeOver(*reading.Result());
  } else {
    co_yield infos.Run();
  }
  co_yield infos.Result();
}

void MobileInfocardController::AttributesLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading) {
  try {
    const JsonMap<AttributeInfoViewModel> infos = loading.Result();
    const PlacemarkRefPtr placemark = CurrentPlacemark();
    if (_state != State::Infocard) return;
    if (!placemark) return TellThatItIsTooFar();
    OpenForm(*placemark, infos);
    Enter(State::Adjustment);
    AdjustmentRequested.Invoke();
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    _log->LogException(failure);
    Placement->Dispose();
    ReportOutcome(failure, "", "InfoCard/attributes_failed");
    if (IsRecordDeleted(failure)) Leave();
  }
}

// While something is being saved, the form begins with that, and is compared with what is on record.
void MobileInfocardController::OpenForm(const PlacemarkRef& placemark,
                                        const JsonMap<AttributeInfoViewModel>& attributesInfos) {
  const bool isBeingSaved = _onRecord && _sending.IsInProgress();
  const PlacemarkFullPtr shown = isBeingSaved ? _onRecord->With(_wanted) : _placemark;
  PlacemarkInitializationViewModel model = CreateInitializationModel(placemark, shown, attributesInfos);
  Placement->Enable();
  Placement->Initialize(model, GisSymbolOf(*_placemark), _options, _arPlaneDetector);
  _isDone = false;
  if (isBeingSaved) return;
  model.FullDataViewModel = _placemark;
  _onRecord.emplace(model, Placement->Attributes->GetAttributes(), CopyOf(_placemark->Geometry));
}

PlacemarkInitializationViewModel MobileInfocardController::CreateInitializationModel(
    const PlacemarkRef& placemark, const PlacemarkFullPtr& shown,
    const JsonMap<AttributeInfoViewModel>& attributesInfos) const {
  const std::vector<PointGeometry> points = PointsOf(shown->Geometry);
  if (points.empty())
    throw std::invalid_argument(Format("Placemark with type {0} is unsupported", _placemark->GeometryType));
  const bool isAbsolute = placemark.IsAbsoluteElevation;
  const bool isExternal = _options->GetOptions().GnssMode == GnssMode::ExternalOnly;
  const PointGeometry& last = points.back();
  const auto* line = dynamic_cast<const LineGeometry*>(shown->Geometry.get());
  const double altitude = line ? ShownHeights(*shown, *line).back() : ShownHeight(*shown, last);
  InitialData start{{last.Latitude, last.Longitude, altitude}, isAbsolute, isExternal && isAbsolute, {}};
  start.InitialPosition = SingletonOf<ISceneReferenceFrame>().PointOf(
      isAbsolute ? start.InialLocation : GeoCoordinate(last.Latitude, last.Longitude));

  const auto record = std::make_shared<PlacemarkFullDataViewModel>(*shown);
  record->Geometry = CopyOf(shown->Geometry);
  PlacemarkInitializationViewModel model{.FullDataViewModel = record,
                                         .AttributesInfos = attributesInfos,
                                         .HeaderText = _placemark->ValidateHeaderText(),
                                         .FeatureLayerConfigurationId = _placemark->FeatureLayerConfigurationId,
                                         .DataSourceId = _placemark->DataSourceId,
                                         .CompanyId = _placemark->CompanyId,
                                         .CompanySlug = _placemark->CompanySlug,
                                         .DataSourceSlug = _placemark->DataSourceSlug,
                                         .InitialPointData = start,
                                         .KeepsOwnHeights = !isAbsolute,
                                         .IsExistingObject = true};
  if (isExternal) model.ReadGnssData = DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>());
  return model;
}

// As far as anybody has told what is on record.
bool MobileInfocardController::IsAnythingUnsaved() const {
  const auto form = Placement->Content();
  return !_isGone && !(form && _onRecord->Matches(*form));
}

void MobileInfocardController::OnAdjustmentCanceled() {
  if (_state != State::Adjustment) return;
  _sending.CancelPending();
  CanselAdjustPlacemarkRequeseted.Invoke();
  if (_isGone) return Enter(State::Exit);
  Preview->ShowRows(_placemark->DescriptionData);  // some changes may have been saved
  Enter(State::Infocard);
}

// ---- an adjustment ends ----

// Whatever could not be saved stays on the screen, and is sent with the next attempt.
void MobileInfocardController::UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto) {
  Placement->Disable();
  CancelButton->Object().SetActive(false);
  _wanted = dto;
  _isToBeDeleted = false;
  if (!std::exchange(_isDone, true) && _onRecord->Matches(dto))
    NotifyUser(NotificationType::Info, "InfoCard/unchanged");
  _sending.Send({.Begin = [this, dto] { return _onRecord->Correct(_sending, dto); },
                 .OnStored = [this] { LeaveIfAllIsStored(); },
                 .ReopenForm = [this] { ReopenForm(); },
                 .OnStale = [this] { ReloadLayer(); }});
}

// After a late answer the user may have gone on: typed more, left the form, opened it again.
void MobileInfocardController::LeaveIfAllIsStored() {
  if (_state != State::Adjustment) return Preview->ShowRows(_placemark->DescriptionData);
  const auto form = Placement->Content();
  if (_isDone && form && _onRecord->Matches(*form)) Enter(State::Exit);
}

// An answer that was no longer waited for may find the user elsewhere on the card.
void MobileInfocardController::ReopenForm() {
  if (_state == State::Infocard) Preview->EnableInfocard();
  if (_state != State::Adjustment) return;
  Placement->Enable();
  CancelButton->Object().SetActive(true);
}

// The record and its layer.
void MobileInfocardController::ReloadLayer() {
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  _readingAgain.Stop();
  _readingAgain = StartRoutine(ReadRecordAgain());
}

// What is being sent goes first.
Routine MobileInfocardController::ReadRecordAgain() {
  const PlacemarkApiFacade& facade = SingletonOf<PlacemarkApiFacade>();
  for (const double pauseSeconds : RECHECK_DELAYS_SECONDS) {
    if (pauseSeconds > 0) co_yield Seconds{pauseSeconds};
    const auto reading = AsTask(facade.ReloadPlacemark(Layer(), _placemark->Id));
    co_yield reading.Run();
    if (_sending.IsInProgress()) continue;
    if (IsRecordDeleted(reading.Exception())) {
      const std::exception_ptr surprise = _isToBeDeleted ? nullptr : reading.Exception();
      ReportOutcome(surprise, "SystemMessages/placemark_deletion_success", "");
      Leave();
      co_return;
    }
    if (reading.IsFaulted()) continue;
    const std::vector<KeyValue> shown = _placemark->DescriptionData;
    TakeOver(*reading.Result());
    if (_state == State::Infocard && _placemark->DescriptionData != shown)
      Preview->ShowRows(_placemark->DescriptionData);
    if (_state != State::Adjustment) continue;
    const auto infos = AsTask(facade.GetAttributesInfos(Layer()));  // the office may have taken one out
    co_yield infos.Run();
    const bool isFormOpen = _state == State::Adjustment && !_sending.IsInProgress();
    if (isFormOpen && !infos.IsFaulted()) Placement->UpdateAttributes(infos.Result(), *_placemark);
  }
}

// A colleague has deleted it.
void MobileInfocardController::Leave() {
  RemoveFromScene();
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  _isGone = _state == State::Adjustment;
  if (!_isGone) Enter(State::Exit);
}

void MobileInfocardController::TakeOver(const PlacemarkFullDataViewModel& record) {
  *_placemark = record;
  _placemark->Geometry = CopyOf(record.Geometry);
  ReloadIfMoved(record);
}

// ---- deletion ----

void MobileInfocardController::DeletePlacemark() {
  _isToBeDeleted = true;
  Preview->DisableInfocard();
  _sending.Send({.Begin =
                     [this] {
                       return _sending.ReportOutcomeOf(DeleteOnRecord(), "SystemMessages/placemark_deletion_success",
                                                       "SystemMessages/placemark_deletion_failed");
                     },
                 .OnStored = [this] { Enter(State::Exit); },
                 .ReopenForm = [this] { ReopenForm(); },
                 .OnStale = [this] { ReloadLayer(); }});
}

Routine MobileInfocardController::DeleteOnRecord() {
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
  card.Preview = &AddInfoCardPreview(screen, card.Placement->Dialog);
  card.CancelButton = &AddCloseButtonOverScene(screen);
}

}  // namespace plom
