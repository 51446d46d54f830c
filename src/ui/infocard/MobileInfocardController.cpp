/*
 * Runs the card of one placemark as a state machine: the record sheet, the form for changing the
 * record, and the exit. Enter() is the single place that changes the state and switches the sheet,
 * the cancel button and the placement surfaces to match. Tapping "Edit" checks the distance, loads
 * fresh data and opens the form. "Done" and a confirmed deletion both go through _sending, whose
 * callbacks close the card, bring the form or sheet back, or start a series of reloads. Responses
 * can arrive after the user has moved on, so the handlers check _state again before they touch the
 * screen. _placemark is the card's own copy of the record, and _editedObject compares the form
 * with what has been saved.
 */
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
  RecordSheet->EditRequested.AddListener(this, &MobileInfocardController::OnEditButtonClick);
  RecordSheet->DeletionConfirmed.AddListener(this, &MobileInfocardController::DeletePlacemark);
  // The sheet closes itself by sliding out, and the card exits only after that has finished.
  RecordSheet->OnPreviewClosed.AddListener(this, [this] { Enter(State::Exit); });
  CancelButton->Clicked.AddListener(this, [this] {
    // Without unsaved changes the form closes at once. Otherwise it stays open until the user
    // confirms the question.
    if (!HasUnsavedChanges()) return OnAdjustmentCanceled();
    PlacementScreen->Dialog->AskToDiscard([this] { OnAdjustmentCanceled(); });
  });
  PlacementScreen->PlacemarkCreationRequested.AddListener(this,
                                                          &MobileInfocardController::UpdatePlacemarkDataIfChanged);
  PlacementScreen->AboveKeyboardField->FieldReplaced.AddListener(
      this, [this](bool isReplaced) { CancelButton->Object().SetActive(!isReplaced); });
}

void MobileInfocardController::OnDisabled() {
  // The surfaces belong to the form. They are hidden here too, because the card can be disabled
  // without passing through Enter().
  DataCollectionUtils::SetPlacementSurfacesVisible(_arPlaneDetector, false);
}

void MobileInfocardController::OnDestroyed() {
  // Looks the manager up with a null check instead of SingletonOf(), so the reload is skipped if
  // there is no manager when the card is destroyed.
  auto* const placemarks = FindComponent<IPlacemarksManager>();
  // Reloads the layer if a change is still being sent, because this card can no longer handle the response.
  if (_sending.IsInProgress() && placemarks) placemarks->ReloadLayer(_placemark->SceneLayer);
}

void MobileInfocardController::Initialize(
    const PlacemarkFullPtr& placemark, const TexturePtr& picture, const Ref<ILoaderController>& loader,
    const Ref<IArPlaneDetector>& arPlaneDetector,
    const std::shared_ptr<BaseApplicationOptionsManager>& applicationOptionsManager, bool isPermissionsVisible) {
  // Copies the record and then its geometry, which the record holds by pointer. Otherwise the card
  // and the caller would share one geometry object, and a change on either side would show up on
  // the other.
  _placemark = std::make_shared<PlacemarkFullDataViewModel>(*placemark);
  _placemark->Geometry = CopyOf(placemark->Geometry);
  _loader = loader;
  _arPlaneDetector = arPlaneDetector;
  _options = applicationOptionsManager;
  RecordSheet->Init(*_placemark, picture, isPermissionsVisible);
  Enter(State::Infocard);
}

// Puts every screen element into the condition that the state requires, so entering the current
// state again is allowed and only skips the log entry. For Adjustment, the form must already have
// been opened by OpenForm(), because Enter() does not open it.
void MobileInfocardController::Enter(State state) {
  if (state != _state) _log->LogInfoFormat("FSM. Transit to state {0}.", state);
  _state = state;
  if (state == State::Infocard)
    RecordSheet->EnableInfocard();
  else
    RecordSheet->DisableInfocard();
  if (state != State::Adjustment) PlacementScreen->Dispose();
  CancelButton->Object().SetActive(state == State::Adjustment);
  DataCollectionUtils::SetPlacementSurfacesVisible(_arPlaneDetector, state == State::Adjustment);
  // Comes last, so that listeners find the sheet, the form and the surfaces already switched off.
  if (state == State::Exit) CloseInfocardRequested.Invoke();
}

FeatureLayerAddress MobileInfocardController::LayerAddress() const {
  // The team comes from the current session, the rest from the record. The address is therefore
  // built anew for each request.
  return {_placemark->CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(), _placemark->DataSourceSlug,
          _placemark->FeatureLayerConfigurationId};
}

// Returns the placemark in the scene, or null. Searches for it each time, as the scene may have been reloaded.
PlacemarkRefPtr MobileInfocardController::FindPlacemarkInScene() const {
  return SingletonOf<IPlacemarksManager>().FindPlacemarkRef(_placemark->DataSourceId, _placemark->Id);
}

// A placemark that is not in the scene is measured against the terrain. Example: at a position
// with y = 2 above a surface point with y = 150, the result has y = 152. If no surface point is
// found, the position is returned unchanged.
Vector3 MobileInfocardController::GetPointRelatedSurface(const Vector3& position) const {
  const PlacemarkRefPtr placemark = FindPlacemarkInScene();
  const auto& referenceFrame = SingletonOf<ISceneReferenceFrame>();
  const ISurfacePointDetector& surface = placemark && placemark->IsAbsoluteElevation
                                             ? static_cast<const ISurfacePointDetector&>(referenceFrame.GetEllipsoid())
                                             : referenceFrame.GetLandscape();
  const auto surfacePoint = surface.FindSurfacePoint(position);
  return surfacePoint ? position + UP * surfacePoint->y : position;
}

// ---- opening the form ----

float MobileInfocardController::GetDistanceToPlacemark(const PlacemarkRef& placemark) const {
  // Heights are left out on both sides, so a placemark far above or below the user still counts as
  // near if it is close on the map.
  const Vector3 cameraPosition = SkipY(MainCamera().Position());
  if (PlacedObjectType(*_placemark) == ObjectType::Point)
    return glm::distance(cameraPosition, SkipY(placemark.Placemark().Position()));
  // Starts just beyond the limit, at 21 m, so a geometry without usable vertices counts as too
  // far. For a line this is also the largest possible result: vertices at 12 m and 30 m give 12,
  // but vertices at 35 m and 50 m give 21. Only the vertices count, so a user beside the middle of
  // a long segment may be too far away.
  float nearestDistance = MAX_INTERACTION_DISTANCE + 1;
  if (const auto* lineGeometry = dynamic_cast<const LineGeometry*>(_placemark->Geometry.get()))
    for (const PointGeometry& point : lineGeometry->Points) {
      const Vector3 vertex =
          SingletonOf<ISceneReferenceFrame>().GeoCoordinateToWorld({point.Latitude, point.Longitude});
      nearestDistance = std::min(nearestDistance, glm::distance(cameraPosition, SkipY(vertex)));
    }
  return nearestDistance;
}

// Tells the user that the object is too far away for editing. Lines can be edited near any of their vertices.
void MobileInfocardController::NotifyPlacemarkTooFar() const {
  const bool isLine = PlacedObjectType(*_placemark) == ObjectType::Line;
  NotifyUser(NotificationType::Warning,
             isLine ? "InfoCard/edit_at_a_corner" : "SystemMessages/placemark_adjust_placing_on_far_distance");
}

void MobileInfocardController::OnEditButtonClick() {
  // Checks the distance only if the placemark is in the scene. Otherwise, LoadFormData() finds out whether the record
  // was deleted.
  if (const PlacemarkRefPtr placemark = FindPlacemarkInScene()) {
    const float distance = GetDistanceToPlacemark(*placemark);
    _log->LogWarningFormat("Distance to placemark {0}", distance);
    // Exactly 20 m is still near enough.
    if (distance > MAX_INTERACTION_DISTANCE) return NotifyPlacemarkTooFar();
  }
  auto formDataTask = AsTask(LoadFormData());
  // The continuation owns the loader overlay. It releases the overlay before handling the result,
  // so the form or an error message does not appear under it.
  formDataTask.ContinueWith([this, overlay = ShowLoaderUntilReleased(_loader)](const auto& task) mutable {
    overlay = nullptr;
    OnFormDataLoaded(task);
  });
  RunCoroutine(formDataTask, *this);
}

// Loads the descriptions of the attributes, and reloads the record, which a colleague may have changed. While this card
// is saving changes, the record is not reloaded, as the changes are newer.
RoutineOf<JsonMap<AttributeInfoViewModel>> MobileInfocardController::LoadFormData() {
  const PlacemarkApiFacade& placemarkApi = SingletonOf<PlacemarkApiFacade>();
  const auto attributesTask = AsTask(placemarkApi.GetAttributesInfos(LayerAddress()));
  if (!_sending.IsInProgress()) {
    const auto recordReloadTask = AsTask(placemarkApi.ReloadPlacemark(LayerAddress(), _placemark->Id));
    // Starts the reload without waiting for it, so both requests run at the same time. The wait
    // further down covers the case that the attributes arrive first.
    RunCoroutine(recordReloadTask, *this);
    co_yield attributesTask.Run();
    const Until isRecordReloaded{[recordReloadTask] { return recordReloadTask.IsCompleted(); }};
    co_yield isRecordReloaded;
    // Result() throws if the reload failed. It is read before the attributes' result, so that
    // OnFormDataLoaded() learns of a deleted record even if both requests failed.
    StoreReloadedRecord(*recordReloadTask.Result());
  } else {
    co_yield attributesTask.Run();
  }
  co_yield attributesTask.Result();
}

void MobileInfocardController::OnFormDataLoaded(const Task<JsonMap<AttributeInfoViewModel>>& formDataTask) {
  try {
    // Throws if loading failed, which leads to the catch block below. It comes before the state
    // check, so a failure is reported in any state.
    const JsonMap<AttributeInfoViewModel> attributesInfos = formDataTask.Result();
    const PlacemarkRefPtr placemark = FindPlacemarkInScene();
    // The user may have closed the sheet while the data was loading. The form must not open then.
    if (_state != State::Infocard) return;
    if (!placemark) return NotifyPlacemarkTooFar();
    OpenForm(*placemark, attributesInfos);
    Enter(State::Adjustment);
    AdjustmentRequested.Invoke();
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    _log->LogException(failure);
    // The form may have been partly opened when the exception came. The state is still Infocard if
    // OpenForm() failed, so the sheet remains usable.
    PlacementScreen->Dispose();
    ReportOutcome(failure, "", "InfoCard/attributes_failed");
    if (IsRecordDeleted(failure)) OnRecordDeleted();
  }
}

// Opens the form with the record's values. While changes are being saved, the form starts with the changed values.
void MobileInfocardController::OpenForm(const PlacemarkRef& placemark,
                                        const JsonMap<AttributeInfoViewModel>& attributesInfos) {
  // _editedObject is empty until the first form has been opened, and a deletion can also be in
  // progress, so both conditions are needed.
  const bool areChangesBeingSaved = _editedObject && _sending.IsInProgress();
  const PlacemarkFullPtr shownRecord =
      areChangesBeingSaved ? _editedObject->CopyRecordWithChanges(_submittedForm) : _placemark;
  PlacemarkInitializationViewModel formModel = CreateInitializationModel(placemark, shownRecord, attributesInfos);
  PlacementScreen->Enable();
  PlacementScreen->Initialize(formModel, GisSymbolOf(*_placemark), _options, _arPlaneDetector);
  // Marks the form as not yet submitted. If an earlier submission completes now,
  // CloseCardIfAllIsSaved() sees this and leaves the reopened form alone.
  _isFormSubmitted = false;
  // The running submission still works with _editedObject. Replacing it here would destroy the
  // object during SaveChanges() and lose track of what has been saved.
  if (areChangesBeingSaved) return;
  // The form received a copy of the record, but the edited object gets the card's own one. It is
  // created after Initialize(), because its starting attributes are read from the filled form.
  formModel.FullDataViewModel = _placemark;
  _editedObject.emplace(formModel, PlacementScreen->Attributes->GetAttributes(), CopyOf(_placemark->Geometry));
}

PlacemarkInitializationViewModel MobileInfocardController::CreateInitializationModel(
    const PlacemarkRef& placemark, const PlacemarkFullPtr& shownRecord,
    const JsonMap<AttributeInfoViewModel>& attributesInfos) const {
  // Placement starts from the last vertex: for a line with three points, from the third. A
  // geometry without points cannot be placed, and the exception ends in the catch block of
  // OnFormDataLoaded().
  const std::vector<PointGeometry> vertices = PointsOf(shownRecord->Geometry);
  if (vertices.empty())
    throw std::invalid_argument(Format("Placemark with type {0} is unsupported", _placemark->GeometryType));
  const bool isHeightAbsolute = placemark.IsAbsoluteElevation;
  const bool isGnssExternalOnly = _options->GetOptions().GnssMode == GnssMode::ExternalOnly;
  const PointGeometry& lastVertex = vertices.back();
  const auto* lineGeometry = dynamic_cast<const LineGeometry*>(shownRecord->Geometry.get());
  const double shownHeight =
      lineGeometry ? ShownHeights(*shownRecord, *lineGeometry).back() : ShownHeight(*shownRecord, lastVertex);
  InitialData initialData{{lastVertex.Latitude, lastVertex.Longitude, shownHeight},
                          isHeightAbsolute,
                          isGnssExternalOnly && isHeightAbsolute,
                          {}};
  // The height is passed on only if it is absolute. Otherwise the position is derived from
  // latitude and longitude alone.
  initialData.InitialPosition = SingletonOf<ISceneReferenceFrame>().GeoCoordinateToWorld(
      isHeightAbsolute ? initialData.InialLocation : GeoCoordinate(lastVertex.Latitude, lastVertex.Longitude));

  // The form works on its own copy, including the geometry, so that input which is later discarded
  // never reaches the card's record.
  const auto recordCopy = std::make_shared<PlacemarkFullDataViewModel>(*shownRecord);
  recordCopy->Geometry = CopyOf(shownRecord->Geometry);
  PlacemarkInitializationViewModel formModel{.FullDataViewModel = recordCopy,
                                             .AttributesInfos = attributesInfos,
                                             .HeaderText = _placemark->ValidateHeaderText(),
                                             .FeatureLayerConfigurationId = _placemark->FeatureLayerConfigurationId,
                                             .DataSourceId = _placemark->DataSourceId,
                                             .CompanyId = _placemark->CompanyId,
                                             .CompanySlug = _placemark->CompanySlug,
                                             .DataSourceSlug = _placemark->DataSourceSlug,
                                             .InitialPointData = initialData,
                                             .KeepsRecordedHeights = !isHeightAbsolute,
                                             .IsExistingObject = true};
  if (isGnssExternalOnly) formModel.ReadGnssData = DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>());
  return formModel;
}

// True if the form differs from the values that the server has confirmed. False if the record was deleted.
bool MobileInfocardController::HasUnsavedChanges() const {
  // Needs _editedObject, so it may be called only once a form has been opened. A form that cannot
  // supply its content counts as unsaved, so the user is asked before anything is discarded.
  const auto formContent = PlacementScreen->Content();
  return !_isRecordDeleted && !(formContent && _editedObject->IsFormSaved(*formContent));
}

void MobileInfocardController::OnAdjustmentCanceled() {
  // The question about discarding may be answered after a submission has already closed the card.
  // The answer then has no effect.
  if (_state != State::Adjustment) return;
  _sending.CancelPendingSubmission();
  CanselAdjustPlacemarkRequeseted.Invoke();
  // There is no record left to return to, so the card closes instead of showing the sheet.
  if (_isRecordDeleted) return Enter(State::Exit);
  RecordSheet->ShowRows(_placemark->DescriptionData);  // some changes may have been saved
  Enter(State::Infocard);
}

// ---- closing the form ----

// Saves the form's changes. If some of them fail, the form opens again. The next tap on "Done" sends only the changes
// that are not saved yet.
void MobileInfocardController::UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto) {
  PlacementScreen->Disable();
  CancelButton->Object().SetActive(false);
  _submittedForm = dto;
  _isDeletionRequested = false;
  // The exchange comes first in the condition, so the flag is set on every tap. The notice appears
  // only on the first tap after opening: if a first attempt saved everything but timed out, a
  // second tap does not claim that nothing was changed.
  if (!std::exchange(_isFormSubmitted, true) && _editedObject->IsFormSaved(dto))
    NotifyUser(NotificationType::Info, "InfoCard/unchanged");
  // The content is captured by value, because the request may run after the caller's object is
  // gone. An unchanged form is sent down the same path, and OnStored then closes the card.
  _sending.Send({.SendRequests = [this, dto] { return _editedObject->SaveChanges(_sending, dto); },
                 .OnStored = [this] { CloseCardIfAllIsSaved(); },
                 .ReopenForm = [this] { ShowFormOrRecordAgain(); },
                 .ReloadRecord = [this] { ReloadLayerAndRecord(); }});
}

// Called when all changes are saved. Closes the card, unless the user has closed, reopened or changed the form since.
void MobileInfocardController::CloseCardIfAllIsSaved() {
  // The user has already left the form, so the card stays as it is and only the rows are brought
  // up to date.
  if (_state != State::Adjustment) return RecordSheet->ShowRows(_placemark->DescriptionData);
  const auto formContent = PlacementScreen->Content();
  // Compares the form's present content, not the submitted one, so that input made while sending
  // is not lost by closing.
  if (_isFormSubmitted && formContent && _editedObject->IsFormSaved(*formContent)) Enter(State::Exit);
}

// Called after a failure or a timeout. Shows the form again if it is open, otherwise the record.
void MobileInfocardController::ShowFormOrRecordAgain() {
  // DeletePlacemark() hides the sheet without leaving the Infocard state, so a failed deletion has
  // to show it again here.
  if (_state == State::Infocard) RecordSheet->EnableInfocard();
  if (_state != State::Adjustment) return;
  PlacementScreen->Enable();
  CancelButton->Object().SetActive(true);
}

void MobileInfocardController::ReloadLayerAndRecord() {
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  // Ends an earlier series first, so that two series do not run side by side.
  _recordReloadRoutine.Stop();
  _recordReloadRoutine = StartRoutine(ReloadRecordRepeatedly());
}

// Reloads the record several times, as the server may store a change late. Ignores a reloaded record while changes are
// being sent.
Routine MobileInfocardController::ReloadRecordRepeatedly() {
  const PlacemarkApiFacade& placemarkApi = SingletonOf<PlacemarkApiFacade>();
  for (const double pauseSeconds : RELOAD_PAUSES_SECONDS) {
    if (pauseSeconds > 0) co_yield Seconds{pauseSeconds};
    const auto recordReloadTask = AsTask(placemarkApi.ReloadPlacemark(LayerAddress(), _placemark->Id));
    co_yield recordReloadTask.Run();
    // Checked after the response, since a submission may have started during the request. The
    // later reloads of the series still take place.
    if (_sending.IsInProgress()) continue;
    if (IsRecordDeleted(recordReloadTask.Exception())) {
      // If the user had asked for the deletion, a missing record means success. Example: the
      // deletion timed out but the server carried it out, so this reload reports success instead
      // of an error.
      const std::exception_ptr failureToReport = _isDeletionRequested ? nullptr : recordReloadTask.Exception();
      ReportOutcome(failureToReport, "SystemMessages/placemark_deletion_success", "");
      OnRecordDeleted();
      co_return;
    }
    if (recordReloadTask.IsFaulted()) continue;
    // Copied before the record is overwritten, so that the sheet is rebuilt only if its rows
    // really differ.
    const std::vector<KeyValue> shownRows = _placemark->DescriptionData;
    StoreReloadedRecord(*recordReloadTask.Result());
    if (_state == State::Infocard && _placemark->DescriptionData != shownRows)
      RecordSheet->ShowRows(_placemark->DescriptionData);
    if (_state != State::Adjustment) continue;
    // Also updates the fields of an open form, because an administrator may have removed an attribute.
    const auto attributesTask = AsTask(placemarkApi.GetAttributesInfos(LayerAddress()));
    co_yield attributesTask.Run();
    // The user may have closed or submitted the form while the attributes were loading, so the
    // state is checked again.
    const bool isFormOpen = _state == State::Adjustment && !_sending.IsInProgress();
    if (isFormOpen && !attributesTask.IsFaulted())
      PlacementScreen->ReplaceFormFields(attributesTask.Result(), *_placemark);
  }
}

// Called if the server no longer has the record. An open form stays open, so that the user's input is not lost.
void MobileInfocardController::OnRecordDeleted() {
  RemovePlacemarkFromScene();
  SingletonOf<IPlacemarksManager>().ReloadLayer(_placemark->SceneLayer);
  // With an open form, the card only remembers the deletion. HasUnsavedChanges() then returns
  // false, and cancelling leads straight to Exit without a question.
  _isRecordDeleted = _state == State::Adjustment;
  if (!_isRecordDeleted) Enter(State::Exit);
}

void MobileInfocardController::StoreReloadedRecord(const PlacemarkFullDataViewModel& record) {
  *_placemark = record;
  // The record is overwritten in place, so the pointer that OpenForm() passed on still refers to
  // the current data. The geometry is copied again, because the assignment alone would share it
  // with the reloaded record.
  _placemark->Geometry = CopyOf(record.Geometry);
  ReloadLayerIfMoved(record);
}

// ---- deletion ----

void MobileInfocardController::DeletePlacemark() {
  // Lets ReloadRecordRepeatedly() tell a deletion by this user from one by somebody else. The next
  // submission of the form resets it.
  _isDeletionRequested = true;
  RecordSheet->DisableInfocard();
  _sending.Send({.SendRequests =
                     [this] {
                       return _sending.RunAndReportOutcome(DeleteRecordFromServer(),
                                                           "SystemMessages/placemark_deletion_success",
                                                           "SystemMessages/placemark_deletion_failed");
                     },
                 .OnStored = [this] { Enter(State::Exit); },
                 .ReopenForm = [this] { ShowFormOrRecordAgain(); },
                 .ReloadRecord = [this] { ReloadLayerAndRecord(); }});
}

// Removes the object from the scene only after the server's deletion routine, so the placemark
// stays visible while the request is running.
Routine MobileInfocardController::DeleteRecordFromServer() {
  const Routine deletionRoutine = SingletonOf<PlacemarkApiFacade>().DeletePlacemark(LayerAddress(), _placemark->Id);
  co_yield deletionRoutine;
  RemovePlacemarkFromScene();
}

void MobileInfocardController::RemovePlacemarkFromScene() {
  // Raised even if the placemark is not in the scene. The search follows the event, so an object
  // that a listener has already removed is not deleted twice.
  DeletePlacemarkEvent.Invoke(_placemark->DataSourceId, _placemark->Id);
  if (const PlacemarkRefPtr placemark = FindPlacemarkInScene())
    SingletonOf<IPlacemarksManager>().DeletePlacemark(*placemark);
}

void BuildInfocard(SceneObject& root) {
  auto& card = root.Add<MobileInfocardController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  // Must come before the sheet is added, because the sheet uses the placement screen's dialog for
  // its own question about deletion.
  card.PlacementScreen = &AddPlacementScreen(root, screen);
  card.RecordSheet = &AddInfoCard(screen, card.PlacementScreen->Dialog);
  card.CancelButton = &AddCloseButtonOverScene(screen);
}

}  // namespace plom
