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

void SetRecordGeometry(PlacemarkFullDataViewModel& record, const GeometryPtr& geometry) {
  const PointGeometry firstVertex = PointsOf(geometry).at(0);
  const std::vector<PointGeometry> verticesBefore = PointsOf(record.Geometry);
  // The record also has an altitude of its own. The first vertex's altitude replaces it in two cases:
  // - The record had no vertices.
  // - The record has an altitude, and the first vertex's altitude has changed.
  if (verticesBefore.empty() ||
      (record.Altitude && firstVertex.Altitude.value_or(0) != verticesBefore[0].Altitude.value_or(0)))
    record.Altitude = firstVertex.Altitude.value_or(0);
  record.Geometry = geometry;
  record.Latitude = firstVertex.Latitude;
  record.Longitude = firstVertex.Longitude;
}

// IsSamePosition() and IsSameHeight() ignore rounding errors.
bool IsSamePosition(const PointGeometry& a, const PointGeometry& b) {
  constexpr double MAX_DIFFERENCE_DEGREES = 1e-7;
  return std::abs(a.Latitude - b.Latitude) <= MAX_DIFFERENCE_DEGREES &&
         std::abs(a.Longitude - b.Longitude) <= MAX_DIFFERENCE_DEGREES;
}
bool IsSameHeight(const PointGeometry& a, const PointGeometry& b) {
  constexpr double MAX_DIFFERENCE_METRES = 0.01;
  return std::abs(a.Altitude.value_or(0) - b.Altitude.value_or(0)) <= MAX_DIFFERENCE_METRES;
}

bool IsLocationChanged(const std::vector<PointGeometry>& verticesBefore, const GeometryDtoPtr& placedGeometry) {
  return !std::ranges::equal(
      verticesBefore, PointsOf(ToGeometry(placedGeometry)),
      [](const PointGeometry& a, const PointGeometry& b) { return IsSamePosition(a, b) && IsSameHeight(a, b); });
}

// Returns the vertices, with NaN in place of each position and each height that the user has changed. Returns an empty
// list if the number of vertices has changed.
std::vector<PointGeometry> ReplaceChangesByNan(std::vector<PointGeometry> vertices,
                                               const GeometryDtoPtr& placedGeometry) {
  constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();
  const std::vector<PointGeometry> placedVertices = PointsOf(ToGeometry(placedGeometry));
  if (placedVertices.size() != vertices.size()) return {};
  for (std::size_t i = 0; i < placedVertices.size(); ++i) {
    if (!IsSameHeight(vertices[i], placedVertices[i])) vertices[i].Altitude = NOT_A_NUMBER;
    if (!IsSamePosition(vertices[i], placedVertices[i])) vertices[i].Latitude = vertices[i].Longitude = NOT_A_NUMBER;
  }
  return vertices;
}

std::vector<NewPosition*> PositionsOf(IGeometryDto& placedGeometry) {
  std::vector<NewPosition*> positions;
  if (auto* point = dynamic_cast<PointDto*>(&placedGeometry)) positions.push_back(&point->GeoCoordinate);
  if (auto* line = dynamic_cast<LineDto*>(&placedGeometry))
    for (PointDto& point : line->Points) positions.push_back(&point.GeoCoordinate);
  return positions;
}

// Returns the recorded position of a placemark that is in the scene. For a line, this is its first vertex. std::nullopt
// if the placemark is not loaded.
std::optional<PointGeometry> PositionOfShownPlacemark(const Guid& dataSourceId, const std::string& placemarkId) {
  const PlacemarkRefPtr placemark = SingletonOf<IPlacemarksManager>().FindPlacemarkRef(dataSourceId, placemarkId);
  if (!placemark) return {};
  const PlacemarkBaseDataViewModel& record =
      placemark->OriginalRecord ? *placemark->OriginalRecord : *placemark->PlacemarkViewModel;
  return PointGeometry(record.Latitude, record.Longitude, record.Altitude);
}

GeometryDtoPtr CopyOf(const GeometryDtoPtr& placedGeometry) {
  if (const auto* point = dynamic_cast<const PointDto*>(placedGeometry.get()))
    return std::make_shared<PointDto>(*point);
  return std::make_shared<LineDto>(dynamic_cast<const LineDto&>(*placedGeometry));
}

}  // namespace

void ReloadLayerIfMoved(const PlacemarkFullDataViewModel& record) {
  const auto shownPosition = PositionOfShownPlacemark(record.DataSourceId, record.Id);
  const PointGeometry recordedPosition(record.Latitude, record.Longitude, record.Altitude);
  if (shownPosition &&
      !(IsSamePosition(recordedPosition, *shownPosition) && IsSameHeight(recordedPosition, *shownPosition)))
    SingletonOf<IPlacemarksManager>().ReloadLayer(record.SceneLayer);
}

bool ExistingObject::IsPlacemarkShownAt(const GeometryDtoPtr& placedGeometry, const Guid& dataSourceId,
                                        const std::string& placemarkId) {
  const auto shownPosition = PositionOfShownPlacemark(dataSourceId, placemarkId);
  return shownPosition && IsSamePosition(PointsOf(ToGeometry(placedGeometry)).at(0), *shownPosition);
}

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& attributesBefore,
                                                 std::vector<AttributeFieldDto> attributesNow) {
  std::erase_if(attributesNow, [&](const AttributeFieldDto& attribute) {
    return std::ranges::find(attributesBefore, attribute) != attributesBefore.end();
  });
  return attributesNow;
}

ExistingObject::ExistingObject(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                               const GeometryPtr& geometry, PlacemarkFullPtr templateRecord)
    : _objectModel(std::move(model)),
      _savedAttributes(std::move(attributes)),
      _savedVertices(PointsOf(geometry)),
      _templateRecord(std::move(templateRecord)) {}

FeatureLayerAddress ExistingObject::LayerAddressOf(const PlacemarkInitializationViewModel& model) {
  return {model.CompanySlug, ExecutionContext::Instance().ActiveCompanyTeamSlug(), model.DataSourceSlug,
          model.FeatureLayerConfigurationId};
}

bool ExistingObject::IsFormSaved(const PlacemarkCreationDto& form) const {
  return ChangedAttributes(_savedAttributes, form.Attributes).empty() &&
         !IsLocationChanged(_savedVertices, form.Geometry);
}

PlacemarkFullPtr ExistingObject::CopyRecordWithChanges(const PlacemarkCreationDto& form) const {
  const auto record = std::make_shared<PlacemarkFullDataViewModel>(*_objectModel.FullDataViewModel);
  WriteAttributes(ChangedAttributes(_savedAttributes, form.Attributes), *record);
  SetRecordGeometry(*record, ToGeometry(form.Geometry));
  return record;
}

Routine ExistingObject::SaveChanges(Sending& sending, PlacemarkCreationDto form) {
  if (IsFormSaved(form)) co_return;
  PlacemarkFullDataViewModel& record = *_objectModel.FullDataViewModel;
  const auto reloadTask =
      AsTask(SingletonOf<PlacemarkApiFacade>().ReloadPlacemark(LayerAddressOf(_objectModel), record.Id));
  co_yield reloadTask.Run();
  _isRecordDeleted = plom::IsRecordDeleted(reloadTask.Exception());
  if (!reloadTask.IsFaulted()) {
    record = *reloadTask.Result();
    record.Geometry = CopyOf(record.Geometry);
    ReloadLayerIfMoved(record);
  }

  std::exception_ptr failure;
  if (const std::vector<AttributeFieldDto> changedAttributes = ChangedAttributes(_savedAttributes, form.Attributes);
      !changedAttributes.empty()) {
    const Task<> savingTask(sending.RunAndReportOutcome(SaveAttributes(reloadTask, changedAttributes),
                                                        "SystemMessages/placemark_attributes_update_success",
                                                        "SystemMessages/placemark_attributes_update_failed"));
    co_yield savingTask.Run();
    failure = savingTask.Exception();
  }
  if (IsLocationChanged(_savedVertices, form.Geometry)) {
    const Task<> savingTask(sending.RunAndReportOutcome(SavePosition(reloadTask, form.Geometry),
                                                        "SystemMessages/placemark_position_update_success",
                                                        "SystemMessages/placemark_position_update_failed"));
    co_yield savingTask.Run();
    if (!failure || MayHaveStoredRecord(savingTask.Exception())) failure = savingTask.Exception();
  }
  if (failure) std::rethrow_exception(failure);
  // Reloads the layer: only the server knows how the attributes affect the object's depth and how it is drawn.
  SingletonOf<IPlacemarksManager>().ReloadLayer(record.SceneLayer);
}

Routine ExistingObject::SaveAttributes(Task<PlacemarkFullPtr> reloadTask,
                                       std::vector<AttributeFieldDto> changedAttributes) {
  reloadTask.Wait();
  PlacemarkFullDataViewModel& record = *_objectModel.FullDataViewModel;
  PlacemarkFullDataViewModel changedRecord = record;
  WriteAttributes(changedAttributes, changedRecord);
  std::vector<KeyValue> changedValues;
  for (const AttributeFieldDto& changedAttribute : changedAttributes)
    changedValues.push_back({changedAttribute.Alias, changedAttribute.DynamicPropertyValue});
  const std::vector<AttributeFieldDto> attributesBefore = _savedAttributes;
  // Removes the changed attributes, because their values are uncertain until the response.
  std::erase_if(_savedAttributes, [&](const AttributeFieldDto& savedAttribute) {
    return std::ranges::find(changedAttributes, savedAttribute.Alias, &AttributeFieldDto::Alias) !=
           changedAttributes.end();
  });
  const Task<> updateTask(SingletonOf<PlacemarkApiFacade>().UpdatePlacemarkAttributes(
      LayerAddressOf(_objectModel), record.Id, changedRecord.DescriptionData, changedRecord.DynamicProperties,
      std::move(changedValues)));
  co_yield updateTask.Run();
  if (updateTask.IsFaulted() && !MayHaveStoredRecord(updateTask.Exception())) _savedAttributes = attributesBefore;
  updateTask.Wait();
  WriteAttributes(changedAttributes, record);
  _savedAttributes.insert(_savedAttributes.end(), changedAttributes.begin(), changedAttributes.end());
}

Routine ExistingObject::SavePosition(Task<PlacemarkFullPtr> reloadTask, GeometryDtoPtr placedGeometry) {
  reloadTask.Wait();
  PlacemarkFullDataViewModel& record = *_objectModel.FullDataViewModel;
  const GeometryDtoPtr recordedGeometry = MergePositionWithRecord(placedGeometry);
  // Replaces the changed coordinates by NaN, because they are uncertain until the response.
  const auto verticesBefore = std::exchange(_savedVertices, ReplaceChangesByNan(_savedVertices, placedGeometry));
  const Task<> updateTask(
      SingletonOf<PlacemarkApiFacade>().EditPosition(LayerAddressOf(_objectModel), record.Id, recordedGeometry));
  co_yield updateTask.Run();
  if (updateTask.IsFaulted() && !MayHaveStoredRecord(updateTask.Exception())) _savedVertices = verticesBefore;
  updateTask.Wait();
  SetRecordGeometry(record, ToGeometry(recordedGeometry));
  _savedVertices = PointsOf(ToGeometry(placedGeometry));
  ShowInScene();
}

GeometryDtoPtr ExistingObject::CopyWithRecordedHeights(const GeometryDtoPtr& placedGeometry,
                                                       const PlacemarkDataViewModel& templateRecord) {
  const GeometryDtoPtr recordedGeometry = CopyOf(placedGeometry);
  for (NewPosition* position : PositionsOf(*recordedGeometry))
    position->AltOrNull = DataCollectionUtils::ToRecordedHeight(*position, templateRecord);
  return recordedGeometry;
}

GeometryDtoPtr ExistingObject::MergePositionWithRecord(const GeometryDtoPtr& placedGeometry) const {
  const GeometryDtoPtr mergedGeometry =
      _templateRecord ? CopyWithRecordedHeights(placedGeometry, *_templateRecord) : CopyOf(placedGeometry);
  const std::vector<NewPosition*> mergedPositions = PositionsOf(*mergedGeometry);
  const std::vector<PointGeometry> recordedVertices = PointsOf(_objectModel.FullDataViewModel->Geometry);
  const std::vector<PointGeometry> unchangedCoordinates = ReplaceChangesByNan(_savedVertices, placedGeometry);
  if (unchangedCoordinates.size() != recordedVertices.size()) return mergedGeometry;  // the vertices cannot be matched
  for (std::size_t i = 0; i < recordedVertices.size(); ++i) {
    if (!std::isnan(unchangedCoordinates[i].Altitude.value_or(0)))
      mergedPositions[i]->AltOrNull = recordedVertices[i].Altitude;
    if (std::isnan(unchangedCoordinates[i].Latitude)) continue;
    mergedPositions[i]->Lat = recordedVertices[i].Latitude;
    mergedPositions[i]->Long = recordedVertices[i].Longitude;
  }
  return mergedGeometry;
}

void ExistingObject::ShowInScene() const {
  const PlacemarkPtr placemark = _objectModel.ToBaseModel();
  placemark->Geometry = CopyOf(placemark->Geometry);
  SingletonOf<IPlacemarksManager>().AddPlacemark(placemark, SingletonOf<IUserLocationManager>().GetOriginLocation());
}

}  // namespace plom
