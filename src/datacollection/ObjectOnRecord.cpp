/*
 * Compares a form with the values known to be saved, sends what differs, and then updates the
 * local record and the scene. Correct() runs up to two requests one after the other, through
 * SaveAttributes() and SavePosition(). Both withdraw the affected values from _attributes or
 * _geometry before the request and put something back only once the outcome is certain: the old
 * values after a refusal, the new ones after a success. The record in _model changes only after a
 * success.
 */
#include "ObjectOnRecord.h"

#include "DataCollectionUtils.h"
#include "ExecutionContext.h"
#include "IPlacemarksManager.h"
#include "IUserLocationManager.h"
#include "PlacedGeometry.h"
#include "Scene.h"

namespace plom {
namespace {

void Change(PlacemarkFullDataViewModel& record, const std::vector<AttributeFieldDto>& changes) {
  for (const AttributeFieldDto& change : changes) {
    // The record holds values in two lists, one keyed by name and one by alias, and both must
    // agree. An attribute that is missing in a list isn't added to it.
    for (KeyValue& shown : record.DescriptionData)
      if (shown.Key == change.Name) shown.Value = change.DescriptionValue;
    for (auto& [key, value] : record.DynamicProperties)
      if (key == change.Alias) value = change.DynamicPropertyValue;
  }
}

void Move(PlacemarkFullDataViewModel& record, const GeometryPtr& geometry) {
  const PointGeometry first = PointsOf(geometry).at(0);
  // Read before the geometry is replaced below. With a record altitude of 35 and no height in the
  // old and new first points, 0 equals 0 and 35 stays; a new first point at height 12 sets it to
  // 12.
  const std::vector<PointGeometry> before = PointsOf(record.Geometry);
  // Where the geometry has no height, the record may have one of its own, which stays; and where that has none, a
  // bend's is not that of all.
  if (before.empty() || (record.Altitude && first.Altitude.value_or(0) != before[0].Altitude.value_or(0)))
    record.Altitude = first.Altitude.value_or(0);
  record.Geometry = geometry;
  record.Latitude = first.Latitude;
  record.Longitude = first.Longitude;
}

}  // namespace

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& before,
                                                 std::vector<AttributeFieldDto> now) {
  // An attribute that is missing in the earlier list counts as changed. SaveAttributes() relies on
  // this to have uncertain values sent again.
  std::erase_if(
      now, [&](const AttributeFieldDto& attribute) { return std::ranges::find(before, attribute) != before.end(); });
  return now;
}

bool IsLocationChanged(const GeometryPtr& before, const GeometryDtoPtr& placed) {
  // 1e-7 degrees are about 1 cm of latitude, so both limits are alike and rounding isn't mistaken
  // for a move. A missing height equals 0, and a different number of points is a change.
  constexpr double SAME_DEGREES = 1e-7, SAME_METRES = 0.01;
  return !std::ranges::equal(PointsOf(before), PointsOf(ToGeometry(placed)),
                             [](const PointGeometry& a, const PointGeometry& b) {
                               return std::abs(a.Latitude - b.Latitude) <= SAME_DEGREES &&
                                      std::abs(a.Longitude - b.Longitude) <= SAME_DEGREES &&
                                      std::abs(a.Altitude.value_or(0) - b.Altitude.value_or(0)) <= SAME_METRES;
                             });
}

ObjectOnRecord::ObjectOnRecord(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                               GeometryPtr geometry, PlacemarkFullPtr example)
    : _model(std::move(model)),
      _attributes(std::move(attributes)),
      _geometry(std::move(geometry)),
      _example(std::move(example)) {}

FeatureLayerAddress ObjectOnRecord::LayerOf(const PlacemarkInitializationViewModel& model) {
  // The team is the one active at the time of the call; the rest comes from the model.
  return {model.CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(), model.DataSourceSlug,
          model.FeatureLayerConfigurationId};
}

bool ObjectOnRecord::IsAsIn(const PlacemarkCreationDto& form) const {
  return ChangedAttributes(_attributes, form.Attributes).empty() && !IsLocationChanged(_geometry, form.Geometry);
}

PlacemarkFullPtr ObjectOnRecord::With(const PlacemarkCreationDto& form) const {
  const auto record = std::make_shared<PlacemarkFullDataViewModel>(*_model.FullDataViewModel);
  Change(*record, ChangedAttributes(_attributes, form.Attributes));
  Move(*record, ToGeometry(form.Geometry));
  return record;
}

// The form is taken by value because the routine still reads it after a co_yield, when the
// caller's object may be gone. The Sending is a reference and has to outlive the routine.
Routine ObjectOnRecord::Correct(Sending& sending, PlacemarkCreationDto form) {
  std::exception_ptr failure;
  if (const std::vector<AttributeFieldDto> changes = ChangedAttributes(_attributes, form.Attributes);
      !changes.empty()) {
    const Task<> saving(sending.Tell(SaveAttributes(changes), "SystemMessages/placemark_attributes_update_success",
                                     "SystemMessages/placemark_attributes_update_failed"));
    co_yield saving.Run();
    // Kept rather than thrown, so that the position is still sent after the attributes have
    // failed.
    failure = saving.Exception();
  }
  if (IsLocationChanged(_geometry, form.Geometry)) {
    const Task<> saving(sending.Tell(SavePosition(form.Geometry), "SystemMessages/placemark_position_update_success",
                                     "SystemMessages/placemark_position_update_failed"));
    co_yield saving.Run();
    // After two failures the first is reported, unless the position may have been stored in spite
    // of its error; then that exception takes precedence.
    if (!failure || MayBeStored(saving.Exception())) failure = saving.Exception();
  }
  if (failure) std::rethrow_exception(failure);
}

Routine ObjectOnRecord::SaveAttributes(std::vector<AttributeFieldDto> changes) {
  PlacemarkFullDataViewModel& record = *_model.FullDataViewModel;
  PlacemarkFullDataViewModel changed = record;
  Change(changed, changes);
  std::vector<KeyValue> values;
  for (const AttributeFieldDto& change : changes) values.push_back({change.Alias, change.DynamicPropertyValue});
  const std::vector<AttributeFieldDto> before = _attributes;
  // With A=1 and B=2 saved and A=5 sent, only B stays listed. Success adds A=5, and a refusal
  // restores both old entries. After an uncertain outcome A stays missing, so even a form set back
  // to A=1 is sent.
  std::erase_if(_attributes, [&](const AttributeFieldDto& known) {  // until an answer tells
    return std::ranges::find(changes, known.Alias, &AttributeFieldDto::Alias) != changes.end();
  });
  const Task<> updating(SingletonOf<PlacemarkApiFacade>().UpdatePlacemarkAttributes(
      LayerOf(_model), record.Id, changed.DescriptionData, changed.DynamicProperties, std::move(values)));
  co_yield updating.Run();
  if (updating.IsFaulted() && !MayBeStored(updating.Exception())) _attributes = before;
  // Rethrows a failure, so what follows runs only after a success.
  updating.Wait();
  Change(record, changes);
  _attributes.insert(_attributes.end(), changes.begin(), changes.end());
}

Routine ObjectOnRecord::SavePosition(GeometryDtoPtr placed) {
  PlacemarkFullDataViewModel& record = *_model.FullDataViewModel;
  const GeometryDtoPtr recorded = WithRecordedHeights(placed);
  const GeometryPtr before = std::exchange(_geometry, nullptr);  // until an answer tells
  const Task<> moving(SingletonOf<PlacemarkApiFacade>().EditPosition(LayerOf(_model), record.Id, recorded));
  co_yield moving.Run();
  if (moving.IsFaulted() && !MayBeStored(moving.Exception())) _geometry = before;
  moving.Wait();
  Move(record, ToGeometry(recorded));
  // Keeps the heights as the form has them, because IsAsIn() compares with the form; converted
  // heights would look like a move.
  _geometry = ToGeometry(placed);
  ShowInScene();
}

GeometryDtoPtr ObjectOnRecord::WithRecordedHeights(const GeometryDtoPtr& placed) const {
  if (!_example) return placed;
  PlacemarkDataViewModel moved;
  moved.Geometry = ToGeometry(placed);
  DataCollectionUtils::KeepHeightsAsRecorded(moved, *_example);
  const std::vector<PointGeometry> points = PointsOf(moved.Geometry);
  // Heights are carried over by index into a copy, so the form's own geometry stays unaltered.
  const auto keep = [&](PointDto& point, std::size_t i) { point.GeoCoordinate.AltOrNull = points.at(i).Altitude; };
  if (const auto* point = dynamic_cast<const PointDto*>(placed.get())) {
    auto copy = std::make_shared<PointDto>(*point);
    keep(*copy, 0);
    return copy;
  }
  // Anything other than a point must be a line; another type throws std::bad_cast.
  auto copy = std::make_shared<LineDto>(dynamic_cast<const LineDto&>(*placed));
  for (std::size_t i = 0; i < copy->Points.size(); ++i) keep(copy->Points[i], i);
  return copy;
}

void ObjectOnRecord::ShowInScene() const {
  const PlacemarkPtr placemark = _model.ToBaseModel();
  // Gives the placemark a geometry of its own instead of sharing the one that ToBaseModel() has
  // set.
  placemark->Geometry = CopyOf(placemark->Geometry);
  SingletonOf<IPlacemarksManager>().AddPlacemark(placemark, SingletonOf<IUserLocationManager>().GetOriginLocation());
}

}  // namespace plom
