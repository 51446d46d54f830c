#include "ExistingObject.h"

#include "DataCollectionUtils.h"
#include "ExecutionContext.h"
#include "IPlacemarksManager.h"
#include "IUserLocationManager.h"
#include "PlacedGeometry.h"
#include "Refusal.h"
#include "Scene.h"

namespace plom {
namespace {

void Move(PlacemarkFullDataViewModel& record, const GeometryPtr& geometry) {
  const PointGeometry first = PointsOf(geometry).at(0);
  const std::vector<PointGeometry> before = PointsOf(record.Geometry);
  // Where the geometry has no height, the record may have one of its own, which stays; and where that has none, a
  // bend's is not that of all.
  if (before.empty() || (record.Altitude && first.Altitude.value_or(0) != before[0].Altitude.value_or(0)))
    record.Altitude = first.Altitude.value_or(0);
  record.Geometry = geometry;
  record.Latitude = first.Latitude;
  record.Longitude = first.Longitude;
}

// But for rounding.
bool IsSamePlace(const PointGeometry& a, const PointGeometry& b) {
  constexpr double SAME_DEGREES = 1e-7;
  return std::abs(a.Latitude - b.Latitude) <= SAME_DEGREES && std::abs(a.Longitude - b.Longitude) <= SAME_DEGREES;
}
bool IsSameHeight(const PointGeometry& a, const PointGeometry& b) {
  constexpr double SAME_METRES = 0.01;
  return std::abs(a.Altitude.value_or(0) - b.Altitude.value_or(0)) <= SAME_METRES;
}

bool IsLocationChanged(const std::vector<PointGeometry>& before, const GeometryDtoPtr& placed) {
  return !std::ranges::equal(before, PointsOf(ToGeometry(placed)), [](const PointGeometry& a, const PointGeometry& b) {
    return IsSamePlace(a, b) && IsSameHeight(a, b);
  });
}

// Of the corners' places and heights those that the user has left as they were.
std::vector<PointGeometry> UntouchedBy(std::vector<PointGeometry> corners, const GeometryDtoPtr& placed) {
  constexpr double UNKNOWN = std::numeric_limits<double>::quiet_NaN();
  const std::vector<PointGeometry> now = PointsOf(ToGeometry(placed));
  if (now.size() != corners.size()) return {};
  for (std::size_t i = 0; i < now.size(); ++i) {
    if (!IsSameHeight(corners[i], now[i])) corners[i].Altitude = UNKNOWN;
    if (!IsSamePlace(corners[i], now[i])) corners[i].Latitude = corners[i].Longitude = UNKNOWN;
  }
  return corners;
}

std::vector<NewPosition*> PositionsOf(IGeometryDto& placed) {
  std::vector<NewPosition*> positions;
  if (auto* point = dynamic_cast<PointDto*>(&placed)) positions.push_back(&point->GeoCoordinate);
  if (auto* line = dynamic_cast<LineDto*>(&placed))
    for (PointDto& point : line->Points) positions.push_back(&point.GeoCoordinate);
  return positions;
}

// Of its first corner, as its record came; none when it is not loaded.
std::optional<PointGeometry> StandingPlace(const Guid& dataSourceId, const std::string& placemarkId) {
  const PlacemarkRefPtr standing = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(dataSourceId, placemarkId);
  if (!standing) return {};
  const PlacemarkBaseDataViewModel& shown =
      standing->OriginalRecord ? *standing->OriginalRecord : *standing->PlacemarkViewModel;
  return PointGeometry(shown.Latitude, shown.Longitude, shown.Altitude);
}

GeometryDtoPtr CopyOf(const GeometryDtoPtr& placed) {
  if (const auto* point = dynamic_cast<const PointDto*>(placed.get())) return std::make_shared<PointDto>(*point);
  return std::make_shared<LineDto>(dynamic_cast<const LineDto&>(*placed));
}

}  // namespace

void ReloadIfMoved(const PlacemarkFullDataViewModel& record) {
  const auto then = StandingPlace(record.DataSourceId, record.Id);
  const PointGeometry now(record.Latitude, record.Longitude, record.Altitude);
  if (then && !(IsSamePlace(now, *then) && IsSameHeight(now, *then)))
    SingletonOf<IPlacemarksManager>().ReloadLayer(record.SceneLayer);
}

bool ExistingObject::IsStandingAt(const GeometryDtoPtr& placed, const Guid& dataSourceId,
                                  const std::string& placemarkId) {
  const auto place = StandingPlace(dataSourceId, placemarkId);
  return place && IsSamePlace(PointsOf(ToGeometry(placed)).at(0), *place);
}

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& before,
                                                 std::vector<AttributeFieldDto> now) {
  std::erase_if(
      now, [&](const AttributeFieldDto& attribute) { return std::ranges::find(before, attribute) != before.end(); });
  return now;
}

ExistingObject::ExistingObject(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                               const GeometryPtr& geometry, PlacemarkFullPtr example)
    : _model(std::move(model)),
      _attributes(std::move(attributes)),
      _corners(PointsOf(geometry)),
      _example(std::move(example)) {}

FeatureLayerAddress ExistingObject::LayerOf(const PlacemarkInitializationViewModel& model) {
  return {model.CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(), model.DataSourceSlug,
          model.FeatureLayerConfigurationId};
}

bool ExistingObject::Matches(const PlacemarkCreationDto& form) const {
  return ChangedAttributes(_attributes, form.Attributes).empty() && !IsLocationChanged(_corners, form.Geometry);
}

PlacemarkFullPtr ExistingObject::With(const PlacemarkCreationDto& form) const {
  const auto record = std::make_shared<PlacemarkFullDataViewModel>(*_model.FullDataViewModel);
  WriteAttributes(ChangedAttributes(_attributes, form.Attributes), *record);
  Move(*record, ToGeometry(form.Geometry));
  return record;
}

Routine ExistingObject::Correct(Sending& sending, PlacemarkCreationDto form) {
  if (Matches(form)) co_return;
  PlacemarkFullDataViewModel& record = *_model.FullDataViewModel;
  const auto reading = AsTask(SingletonOf<PlacemarkApiFacade>().ReloadPlacemark(LayerOf(_model), record.Id));
  co_yield reading.Run();
  _isGone = plom::IsRecordDeleted(reading.Exception());
  if (!reading.IsFaulted()) {
    record = *reading.Result();
    record.Geometry = CopyOf(record.Geometry);
    ReloadIfMoved(record);
  }

  std::exception_ptr failure;
  if (const std::vector<AttributeFieldDto> changes = ChangedAttributes(_attributes, form.Attributes);
      !changes.empty()) {
    const Task<> saving(sending.ReportOutcomeOf(SaveAttributes(reading, changes),
                                                "SystemMessages/placemark_attributes_update_success",
                                                "SystemMessages/placemark_attributes_update_failed"));
    co_yield saving.Run();
    failure = saving.Exception();
  }
  if (IsLocationChanged(_corners, form.Geometry)) {
    const Task<> saving(sending.ReportOutcomeOf(SavePosition(reading, form.Geometry),
                                                "SystemMessages/placemark_position_update_success",
                                                "SystemMessages/placemark_position_update_failed"));
    co_yield saving.Run();
    if (!failure || MayBeStored(saving.Exception())) failure = saving.Exception();
  }
  if (failure) std::rethrow_exception(failure);
  // How deep it lies and how it is drawn may follow from its attributes: only the service knows.
  SingletonOf<IPlacemarksManager>().ReloadLayer(record.SceneLayer);
}

Routine ExistingObject::SaveAttributes(Task<PlacemarkFullPtr> reading, std::vector<AttributeFieldDto> changes) {
  reading.Wait();
  PlacemarkFullDataViewModel& record = *_model.FullDataViewModel;
  PlacemarkFullDataViewModel changed = record;
  WriteAttributes(changes, changed);
  std::vector<KeyValue> values;
  for (const AttributeFieldDto& change : changes) values.push_back({change.Alias, change.DynamicPropertyValue});
  const std::vector<AttributeFieldDto> before = _attributes;
  std::erase_if(_attributes, [&](const AttributeFieldDto& known) {  // until an answer tells
    return std::ranges::find(changes, known.Alias, &AttributeFieldDto::Alias) != changes.end();
  });
  const Task<> updating(SingletonOf<PlacemarkApiFacade>().UpdatePlacemarkAttributes(
      LayerOf(_model), record.Id, changed.DescriptionData, changed.DynamicProperties, std::move(values)));
  co_yield updating.Run();
  if (updating.IsFaulted() && !MayBeStored(updating.Exception())) _attributes = before;
  updating.Wait();
  WriteAttributes(changes, record);
  _attributes.insert(_attributes.end(), changes.begin(), changes.end());
}

Routine ExistingObject::SavePosition(Task<PlacemarkFullPtr> reading, GeometryDtoPtr placed) {
  reading.Wait();
  PlacemarkFullDataViewModel& record = *_model.FullDataViewModel;
  const GeometryDtoPtr recorded = AsToBeRecorded(placed);
  const auto before = std::exchange(_corners, UntouchedBy(_corners, placed));  // until an answer tells
  const Task<> moving(SingletonOf<PlacemarkApiFacade>().EditPosition(LayerOf(_model), record.Id, recorded));
  co_yield moving.Run();
  if (moving.IsFaulted() && !MayBeStored(moving.Exception())) _corners = before;
  moving.Wait();
  Move(record, ToGeometry(recorded));
  _corners = PointsOf(ToGeometry(placed));
  ShowInScene();
}

GeometryDtoPtr ExistingObject::WithRecordedHeights(const GeometryDtoPtr& placed,
                                                   const PlacemarkDataViewModel& example) {
  const GeometryDtoPtr recorded = CopyOf(placed);
  for (NewPosition* position : PositionsOf(*recorded))
    position->AltOrNull = DataCollectionUtils::ToRecordedHeight(*position, example);
  return recorded;
}

GeometryDtoPtr ExistingObject::AsToBeRecorded(const GeometryDtoPtr& placed) const {
  const GeometryDtoPtr recorded = _example ? WithRecordedHeights(placed, *_example) : CopyOf(placed);
  const std::vector<NewPosition*> positions = PositionsOf(*recorded);
  const std::vector<PointGeometry> now = PointsOf(_model.FullDataViewModel->Geometry);
  const std::vector<PointGeometry> untouched = UntouchedBy(_corners, placed);
  if (untouched.size() != now.size()) return recorded;  // which corner is which, nobody knows
  for (std::size_t i = 0; i < now.size(); ++i) {
    if (!std::isnan(untouched[i].Altitude.value_or(0))) positions[i]->AltOrNull = now[i].Altitude;
    if (std::isnan(untouched[i].Latitude)) continue;
    positions[i]->Lat = now[i].Latitude;
    positions[i]->Long = now[i].Longitude;
  }
  return recorded;
}

void ExistingObject::ShowInScene() const {
  const PlacemarkPtr placemark = _model.ToBaseModel();
  placemark->Geometry = CopyOf(placemark->Geometry);
  SingletonOf<IPlacemarksManager>().AddPlacemark(placemark, SingletonOf<IUserLocationManager>().GetOriginLocation());
}

}  // namespace plom
