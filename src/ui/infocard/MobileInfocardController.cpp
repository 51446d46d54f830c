#include "MobileInfocardController.h"

#include "DataCollectionUtils.h"
#include "IPlacemarkSelector.h"
#include "IPlacemarksManager.h"
#include "IUserLocationManager.h"
#include "PlacedGeometry.h"
#include "Screens.h"
#include "TellUser.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

std::vector<PointGeometry> PointsOf(const GeometryPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointGeometry*>(geometry.get())) return {*point};
  if (const auto* line = dynamic_cast<const LineGeometry*>(geometry.get())) return line->Points;
  return {};
}

std::vector<NewPosition> PointsOf(const GeometryDtoPtr& geometry) {
  if (const auto* point = dynamic_cast<const PointDto*>(geometry.get())) return {point->GeoCoordinate};
  std::vector<NewPosition> points;
  if (const auto* line = dynamic_cast<const LineDto*>(geometry.get()))
    for (const PointDto& point : line->Points) points.push_back(point.GeoCoordinate);
  return points;
}

void TellThatItIsTooFar() {
  TellUser(NotificationType::Warning, "SystemMessages/placemark_adjust_placing_on_far_distance");
}

}  // namespace

bool IsLocationChanged(const GeometryPtr& recorded, const GeometryDtoPtr& placed) {
  constexpr double SAME_DEGREES = 1e-7, SAME_METRES = 0.01;
  return !std::ranges::equal(PointsOf(recorded), PointsOf(placed), [](const PointGeometry& a, const NewPosition& b) {
    return std::abs(a.Latitude - b.Lat) <= SAME_DEGREES && std::abs(a.Longitude - b.Long) <= SAME_DEGREES &&
           std::abs(a.Altitude.value_or(0) - b.AltOrNull.value_or(0)) <= SAME_METRES;
  });
}

void MobileInfocardController::OnCreated() {
  Preview->EditRequested.AddListener(this, &MobileInfocardController::OnEditButtonClick);
  Preview->DeletionConfirmed.AddListener(this, &MobileInfocardController::DeletePlacemark);
  Preview->OnPreviewClosed.AddListener(this, [this] { Enter(State::Exit); });
  CancelButton->Clicked.AddListener(this, &MobileInfocardController::OnAdjustmentCanceled);
  Placement->PlacemarkCreationRequested.AddListener(this, &MobileInfocardController::UpdatePlacemarkDataIfChanged);
  Placement->AboveKeyboardField->FieldReplaced.AddListener(
      this, [this](bool isReplaced) { CancelButton->Object().SetActive(!isReplaced); });
}

void MobileInfocardController::OnDisabled() { DataCollectionUtils::ShowGround(_arPlaneDetector, false); }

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
  DataCollectionUtils::ShowGround(_arPlaneDetector, state == State::Adjustment);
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
  const auto& scene = SingletonOf<ISceneFrame>();
  const ISurfacePointDetector& ground = placemark && placemark->IsAbsoluteElevation
                                            ? static_cast<const ISurfacePointDetector&>(scene.GetEllipsoid())
                                            : scene.GetLandscape();
  const auto below = ground.FindSurfacePoint(position);
  return below ? position + UP * below->y : position;
}

// ---- an adjustment begins ----

float MobileInfocardController::GetDistanceToPlacemark(const PlacemarkRef& placemark) const {
  const Vector3 camera = SkipY(MainCamera().Position());
  if (placemark.PlacemarkViewModel->ObjectType == ObjectType::Point)
    return glm::distance(camera, SkipY(placemark.Placemark().Position()));
  float nearest = MAX_INTERACTION_DISTANCE + 1;
  if (const auto* line = dynamic_cast<const LineGeometry*>(_placemark->Geometry.get()))
    for (const PointGeometry& point : line->Points) {
      const Vector3 vertex = SingletonOf<ISceneFrame>().PointOf({point.Latitude, point.Longitude});
      nearest = std::min(nearest, glm::distance(camera, SkipY(vertex)));
    }
  return nearest;
}

void MobileInfocardController::OnEditButtonClick() {
  const PlacemarkRefPtr placemark = CurrentPlacemark();
  if (!placemark) return TellThatItIsTooFar();
  const float distance = GetDistanceToPlacemark(*placemark);
  _log->LogWarningFormat("Distance to placemark {0}", distance);
  if (distance > MAX_INTERACTION_DISTANCE) return TellThatItIsTooFar();
  auto loading = AsTask(SingletonOf<PlacemarkApiFacade>().GetAttributesInfos(Layer()));
  loading.ContinueWith([this, overlay = HoldOverlay(_loader)](const auto& task) mutable {
    overlay = nullptr;
    AttributesLoaded(task);
  });
  RunCoroutine(loading, *this);
}

void MobileInfocardController::AttributesLoaded(const Task<JsonMap<AttributeInfoViewModel>>& loading) {
  try {
    const JsonMap<AttributeInfoViewModel> infos = loading.Result();
    const PlacemarkRefPtr placemark = CurrentPlacemark();
    if (_state != State::Infocard) return;
    if (!placemark) return TellThatItIsTooFar();
    ++_formNumber;
    Placement->Enable();
    Placement->Initialize(CreateInitializationModel(*placemark, infos), GisSymbolOf(*_placemark), _options,
                          _arPlaneDetector);
    Enter(State::Adjustment);
    AdjustmentRequested.Invoke();
  } catch (...) {
    _log->LogException(std::current_exception());
    Placement->Dispose();
    TellUser(NotificationType::Error, "InfoCard/attributes_failed");
  }
}

PlacemarkInitializationViewModel MobileInfocardController::CreateInitializationModel(
    const PlacemarkRef& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos) const {
  const std::vector<PointGeometry> points = PointsOf(_placemark->Geometry);
  if (points.empty())
    throw std::invalid_argument(Format("Placemark with type {0} is unsupported", _placemark->GeometryType));
  const bool isAbsolute = placemark.IsAbsoluteElevation;
  const bool isExternal = _options->GetOptions().GnssMode == GnssMode::ExternalOnly;
  const PointGeometry& last = points.back();
  const bool isLine = points.size() > 1;
  const double altitude = isLine ? _placemark->GetAltitudeOrDefault(last.Altitude) : last.Altitude.value_or(0);
  InitialData start{{last.Latitude, last.Longitude, altitude}, isAbsolute, isExternal && isAbsolute, {}};
  start.InitialPosition = SingletonOf<ISceneFrame>().PointOf(isAbsolute ? start.InialLocation
                                                                        : GeoCoordinate(last.Latitude, last.Longitude));

  const auto record = std::make_shared<PlacemarkFullDataViewModel>(*_placemark);
  record->Geometry = CopyOf(_placemark->Geometry);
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
                                         .IsOnRecord = true};
  if (isExternal) model.ReadGnssData = DataCollectionUtils::ReadGnss(SingletonOf<IGnssManager>());
  return model;
}

void MobileInfocardController::OnAdjustmentCanceled() {
  if (_state != State::Adjustment) return;
  CanselAdjustPlacemarkRequeseted.Invoke();
  Preview->ShowRows(_placemark->DescriptionData);  // some changes may have been saved
  Enter(State::Infocard);
}

// ---- an adjustment ends ----

// Whatever could not be saved stays on the screen, and is sent with the next attempt.
void MobileInfocardController::UpdatePlacemarkDataIfChanged(const PlacemarkCreationDto& dto) {
  Placement->Disable();
  CancelButton->Object().SetActive(false);
  const Form form{_formNumber, dto};
  _saving.Send(
      _loader, [&] { return UpdatePlacemarkData(form); },
      [this, form](const std::exception_ptr& failure) { SavingEnded(form, failure); }, [this] { ComeBack(); });
}

// The user may have gone on since: typed more, left the form, opened it again.
void MobileInfocardController::SavingEnded(const Form& sent, const std::exception_ptr& failure) {
  if (_state != State::Adjustment) return failure ? ComeBack() : Preview->ShowRows(_placemark->DescriptionData);
  const auto now = Placement->Content();
  const bool isAsSent = sent.Number == _formNumber && now && now->Attributes == sent.Content.Attributes &&
                        !IsLocationChanged(ToGeometry(sent.Content.Geometry), now->Geometry);
  const bool isWaiting = !Placement->Object().IsActive();  // for its turn to be sent
  if (isAsSent && !failure) return Enter(State::Exit);
  if (!isAsSent && isWaiting && now) return UpdatePlacemarkDataIfChanged(*now);
  ComeBack();
}

// An answer that was no longer waited for may find the user elsewhere on the card.
void MobileInfocardController::ComeBack() {
  if (_state == State::Infocard) Preview->EnableInfocard();
  if (_state != State::Adjustment) return;
  Placement->Enable();
  CancelButton->Object().SetActive(true);
}

// Each part is tried, and the first failure counts.
Routine MobileInfocardController::UpdatePlacemarkData(Form form) {
  std::exception_ptr failure;
  const std::vector<AttributeFieldDto> changed = Placement->Attributes->GetChangedAttributes();
  const bool isMoved = IsLocationChanged(Placement->Model().FullDataViewModel->Geometry, form.Content.Geometry);
  if (!changed.empty()) {
    const Task<> updating(UpdateAttributes(changed, form.Number));
    co_yield updating.Run();
    failure = updating.Exception();
    const char* term = failure ? "SystemMessages/placemark_attributes_update_failed"
                               : "SystemMessages/placemark_attributes_update_success";
    TellUser(failure ? NotificationType::Error : NotificationType::Success, term);
  }
  if (isMoved) {
    const Task<> updating(UpdatePosition(form.Content.Geometry, form.Number));
    co_yield updating.Run();
    const bool hasFailed = updating.IsFaulted();
    const char* term = hasFailed ? "SystemMessages/placemark_position_update_failed"
                                 : "SystemMessages/placemark_position_update_success";
    TellUser(hasFailed ? NotificationType::Error : NotificationType::Success, term);
    if (!failure) failure = updating.Exception();
  }
  if (failure) std::rethrow_exception(failure);
}

Routine MobileInfocardController::UpdateAttributes(std::vector<AttributeFieldDto> changed, int formNumber) {
  std::vector<KeyValue> descriptions = _placemark->DescriptionData, changes;
  AttributeValues values = _placemark->DynamicProperties;
  for (const AttributeFieldDto& attribute : changed) {
    changes.push_back({attribute.Alias, attribute.DynamicPropertyValue});
    for (KeyValue& shown : descriptions)
      if (shown.Key == attribute.Name) shown.Value = attribute.DescriptionValue;
    for (auto& [key, value] : values)
      if (key == attribute.Alias) value = attribute.DynamicPropertyValue;
  }
  const Routine updating = SingletonOf<PlacemarkApiFacade>().UpdatePlacemarkAttributes(Layer(), _placemark->Id,
                                                                                       descriptions, values, changes);
  co_yield updating;
  _placemark->DescriptionData = std::move(descriptions);
  _placemark->DynamicProperties = std::move(values);
  if (formNumber == _formNumber) Placement->Attributes->KeepAsOpened(changed);
}

Routine MobileInfocardController::UpdatePosition(GeometryDtoPtr geometry, int formNumber) {
  const Routine moving = SingletonOf<PlacemarkApiFacade>().EditPosition(Layer(), _placemark->Id, geometry);
  co_yield moving;
  const NewPosition first = PointsOf(geometry).at(0);
  const double altitude = first.AltOrNull.value_or(0);
  // Where the geometry has no height, the record has one of its own, which stays.
  if (altitude != PointsOf(_placemark->Geometry).at(0).Altitude.value_or(0)) _placemark->Altitude = altitude;
  _placemark->Geometry = ToGeometry(geometry);
  _placemark->Latitude = first.Lat;
  _placemark->Longitude = first.Long;
  if (formNumber == _formNumber) Placement->Model().FullDataViewModel->Geometry = CopyOf(_placemark->Geometry);
  ReCreatePlacemark(_placemark);
}

void MobileInfocardController::ReCreatePlacemark(const PlacemarkFullPtr& record) const {
  PlacemarkInitializationViewModel model = Placement->Model();
  model.FullDataViewModel = record;
  const PlacemarkPtr placemark = model.ToBaseModel();
  placemark->Geometry = CopyOf(record->Geometry);
  SingletonOf<IPlacemarksManager>().AddPlacemark(placemark, SingletonOf<IUserLocationManager>().GetOriginLocation());
}

// ---- deletion ----

void MobileInfocardController::DeletePlacemark() {
  Preview->DisableInfocard();
  const auto comeBack = [this] {
    TellUser(NotificationType::Error, "SystemMessages/placemark_deletion_failed");
    ComeBack();
  };
  _deleting.Send(
      _loader, [this] { return DeleteOnRecord(); },
      [this, comeBack](const std::exception_ptr& failure) {
        if (failure) {
          _log->LogException(failure);
          return comeBack();
        }
        TellUser(NotificationType::Success, "SystemMessages/placemark_deletion_success");
        Enter(State::Exit);
      },
      comeBack);
}

Routine MobileInfocardController::DeleteOnRecord() {
  const Routine deleting = SingletonOf<PlacemarkApiFacade>().DeletePlacemark(Layer(), _placemark->Id);
  co_yield deleting;
  DeletePlacemarkEvent.Invoke(_placemark->DataSourceId, _placemark->Id);
  if (const PlacemarkRefPtr placemark = CurrentPlacemark())
    SingletonOf<IPlacemarksManager>().DeletePlacemark(*placemark);
}

void BuildInfocard(SceneObject& root) {
  auto& card = root.Add<MobileInfocardController>();
  SceneObject& screen = AddScreen(root, ScreenLayer::Screen);
  card.Placement = &AddPlacementScreen(root, screen);
  card.Preview = &AddInfoCardPreview(root, screen);
  card.CancelButton = &AddCloseButton(screen, Ground::Glass);
}

}  // namespace plom
