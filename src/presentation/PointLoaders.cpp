/*
 * Builds the scene objects of point placemarks: bodies with a bounding box, manholes and laterals.
 * ThreeDimensionalObjectLoader picks one of the other three loaders by the point's subtype and
 * passes the record to its Load, which validates it and calls RunLoad. The chosen loader places
 * the object and its parts, makes the mark on the ground, and stores both in the information
 * helper. Recorded heights can be missing or ambiguous, so the loaders replace or reinterpret some
 * of them, and the depth marker of a manhole is set apart from the height used for its mesh.
 */
#include "PointLoaders.h"

#include "IDepthIndicator.h"
#include "ManholeProjectionDecorator.h"
#include "ObsoleteManholeBuilder.h"
#include "PlacemarkColours.h"
#include "PointBuilder.h"
#include "ProjectionViewModel.h"
#include "Rays.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "ShownHeights.h"
#include "SymbolsCache.h"
#include "Text.h"

namespace plom {
namespace {

const PointGeometry& PointOf(const PlacemarkBaseDataViewModel& placemark, const char* problem) {
  if (const auto* point = dynamic_cast<const PointGeometry*>(placemark.Geometry.get())) return *point;
  throw std::invalid_argument(problem);
}

template <class Data>
const Data& ObjectTypeDataOf(const PlacemarkBaseDataViewModel& placemark) {
  if (const auto* data = dynamic_cast<const Data*>(placemark.ObjectTypeData.get())) return *data;
  throw std::invalid_argument("The record of placemark " + placemark.Id + " does not describe such an object.");
}

// Adds the parts of a manhole to the object. Its mark on the ground can then show the outline of the cover.
void AddManhole(ObjectPointDataViewModel manholeData, double height, SceneObject& manholeObject,
                SceneObject& groundMark, const MaterialPtr& material) {
  // manholeData is a copy, so the placemark's record keeps its own height. The shape is read
  // without a check below, so the caller must have tested it.
  manholeData.BoundingBoxHeight = height;
  PointBuilder::CreateManhole(manholeData, manholeObject, material, 1);
  const auto width = static_cast<float>(manholeData.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_MANHOLE_WIDTH));
  groundMark.Add<ManholeProjectionDecorator>().Init(PointsConfig::GetManholeProjection(*manholeData.BoundingBoxShape),
                                                    {width, width, 1}, nullptr);
}

}  // namespace

void ObjectPointLoader::ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const {
  ValidateGeometryType(placemark, {GeometryType::Point});
}

LoadedPlacemarkParts ObjectPointLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  const PointGeometry& point = PointOf(*placemark, "Invalid geometry for the point.");
  const auto& pointData = ObjectTypeDataOf<ObjectPointDataViewModel>(*placemark);
  const double altitude = ShownHeight(*placemark, point);
  const Vector3 position = GetWorldCoordinatesFromGeodetic({point.Latitude, point.Longitude, altitude}, origin);
  const std::string name = FormPlacemarkName(*placemark);
  const bool isHeightAbsolute = IsAbsoluteElevation(*placemark);
  const HeightReference heightReference = HeightReferenceFor(isHeightAbsolute);

  const auto container = SceneObject::Create(name);
  const auto pointObject = SceneObject::Create(name, &*container);
  pointObject->Add<PlacemarkController>();
  pointObject->SetPosition(position + UP * heightReference.DefaultSurfaceHeight);
  const bool isManhole = pointData.BoundingBoxShape && PointsConfig::IsManhole(*pointData.BoundingBoxShape);
  // The recorded height of a manhole is normally that of its cover. If the height is clearly below the ground, it is
  // that of the floor.
  const bool isFloorHeight =
      isManhole &&
      IsUnderground(pointObject->Position() + UP * PointsConfig::MANHOLE_ORIGIN_MODEL_HALF_HEIGHT, isHeightAbsolute);
  // A recorded height wins. Otherwise a floor gets a positive height, so the manhole extends up
  // from it, and a cover a negative one, so it extends down. If the model's half height were 0.5
  // m, a point at -2 m would be a floor, as -1.5 is below the ground, and one at -0.3 m a cover,
  // as 0.2 is above it.
  const double manholeHeight = pointData.BoundingBoxHeight.value_or(
      isFloorHeight ? PointsConfig::DEFAULT_MANHOLE_HEIGHT : -PointsConfig::DEFAULT_MANHOLE_HEIGHT);
  // The depth marker ignores default heights, as they would show a wrong depth: a missing height counts as 0.
  const double recordedManholeHeight = isManhole ? pointData.BoundingBoxHeight.value_or(0) : 0;
  // Below the ground the marker goes to the lowest point: a height of 2 gives 0, the floor at the
  // object's position, and -2 gives the floor 2 m below it. Otherwise the recorded end is used, so
  // 1.2 gives the top.
  AddDepthMarker(*pointObject, static_cast<float>(IsUnderground(pointObject->Position(), isHeightAbsolute)
                                                      ? std::min(recordedManholeHeight, 0.0)
                                                      : recordedManholeHeight));
  const auto markWidth = static_cast<float>(pointData.BoundingBoxWidth.value_or(PointsConfig::DEFAULT_POINT_WIDTH));
  const auto groundMark = CreatePointProjection(*placemark, position, markWidth);
  if (isManhole)
    AddManhole(pointData, manholeHeight, *pointObject, *groundMark,
               NewPlacemarkMaterial(ColourOrFallback(*placemark, placemark->MainColor)));
  else if (pointData.BoundingBoxShape)
    PointBuilder::CreatePoint(pointData, *pointObject,
                              NewPlacemarkMaterial(ColourOrFallback(*placemark, placemark->MainColor)), 1);
  pointObject->Add<OnSurfaceObject>().Init(altitude, heightReference);

  // The highest corner is tested, so a manhole with its cover at ground level does not count as
  // underground. The label is added afterwards and thus cannot raise the bounds.
  const bool isUnderground = IsUnderground(GetObjectBounds(*container).Maximum, isHeightAbsolute);
  ConfigureInformationHelper(*container, *pointObject, *groundMark, *placemark, isUnderground);
  AddLabel(*placemark, *container, *pointObject, altitude, heightReference);
  return {container, groundMark};
}

void OnGround3DObjectLoader::ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const {
  ValidateGeometryType(placemark, {GeometryType::Point});
}

// Returns the height of the manhole's recorded end, normally its floor, in metres above the ground. Some records have
// the altitude mode Absolute, but a height above the ground. For this mode, both meanings are tried, and the result
// nearer to the ground is used.
double OnGround3DObjectLoader::FindManholeEndHeight(const PlacemarkBaseDataViewModel& placemark,
                                                    const PointGeometry& point) const {
  const double recordedHeight = ShownHeight(placemark, point);
  // The qualified call runs the base class's test on the record, whatever an override returns.
  if (!PlacemarkLoader::IsAbsoluteElevation(placemark)) return recordedHeight;
  const double heightAboveGround =
      Scene().HeightAboveTerrain(Scene().GeoCoordinateToWorld({point.Latitude, point.Longitude, recordedHeight}));
  // With the terrain at 120 m, a recorded 118 is -2 m from the ground, and -2 is used. A recorded
  // -2 would be -122 m from the ground, so it is kept as it is.
  return std::abs(heightAboveGround) < std::abs(recordedHeight) ? heightAboveGround : recordedHeight;
}

LoadedPlacemarkParts OnGround3DObjectLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  const PointGeometry& point = PointOf(*placemark, "Invalid geometry for the point.");
  const auto& manholeData = ObjectTypeDataOf<ManholePointDataViewModel>(*placemark);
  // The altitude is left out: the body is placed at ground level, and the recorded height goes to
  // the builder instead.
  const Vector3 position =
      GetWorldCoordinatesFromGeodetic({point.Latitude, point.Longitude}, origin) - UP * RootHeightAboveGround();
  constexpr auto MIN_MANHOLE_LENGTH = ObsoleteManholeBuilder::MANHOLE_BODY_HEIGHT;
  const auto manholeEndHeight = static_cast<float>(FindManholeEndHeight(*placemark, point));
  // True if the record has only the height of the cover.
  const bool isCoverHeight = manholeEndHeight >= 0 && manholeEndHeight < MIN_MANHOLE_LENGTH;
  // A height from 0 up to the minimum length is taken as that of the cover, and the manhole is
  // built with the minimum length downwards. Other heights, such as -3, are passed on unchanged.
  const ManholeParts parts = ObsoleteManholeBuilder::Build(
      manholeData, NewPlacemarkMaterial(ColourOrFallback(*placemark, placemark->MainColor)),
      isCoverHeight ? -MIN_MANHOLE_LENGTH : manholeEndHeight, 1);
  const HeightReference heightReference = HeightReferenceFor(false);

  const auto container = SceneObject::Create(FormPlacemarkName(*placemark));
  parts.Body->Add<PlacemarkController>();
  parts.Body->SetParent(&*container);
  parts.Body->SetPosition(position);
  if (parts.LowerPart) {  // becomes a child of the body, so that the user can also select the manhole by this part
    parts.LowerPart->SetPosition(position + parts.LowerPartToBodyOffset);
    parts.LowerPart->SetParent(&*parts.Body);
  }
  const float coverThickness = parts.Cover->LocalScale().y;  // the cover is on top of the body
  parts.Cover->SetPosition(position + UP * coverThickness);
  parts.Cover->Add<OnSurfaceObject>().Init(coverThickness, heightReference);
  parts.Cover->Get<MeshRenderer>()->SetSharedMaterial(
      NewPlacemarkMaterial(ColourOrFallback(*placemark, placemark->SecondColor)));
  // The cover doubles as the mark on the ground, so it gets the view model of a projection and is
  // returned as one.
  parts.Cover->Add<ProjectionViewModel>().Construct(placemark->DataSourceId, placemark->Id);
  parts.Body->Add<OnSurfaceObject>().Init(0, heightReference);
  // Uses the recorded height, not the minimum length that may replace it in the mesh. For a height
  // of 0 the marker stays at the body's position and shows no invented depth.
  AddDepthMarker(*parts.Body, manholeEndHeight);

  // The lowest corner is tested, unlike in ObjectPointLoader, so a manhole that extends down
  // counts as underground although its top is at ground level.
  const bool isUnderground = IsUnderground(GetObjectBounds(*container).Minimum, false);
  ConfigureInformationHelper(*container, *parts.Body, *parts.Cover, *placemark, isUnderground);
  AddLabel(*placemark, *container, *parts.Body, 0, heightReference);
  return {container, parts.Cover};
}

void LateralObjectLoader::ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const {
  ValidateGeometryType(placemark, {GeometryType::Point});
  const auto* lateralData = dynamic_cast<const CustomPointDataViewModel*>(placemark.ObjectTypeData.get());
  if (placemark.ObjectType != ObjectType::Point || !lateralData)
    throw std::invalid_argument("Placemark with id " + placemark.Id + " isn't point with custom subtype.");
  if (lateralData->CustomType != CustomType::Lateral)
    throw std::invalid_argument("Point " + placemark.Id + " with custom subtype should have lateral custom type.");
}

float LateralObjectLoader::GetDirectionAngle(const PlacemarkBaseDataViewModel& placemark) {
  const std::string* angleText =
      FindByKey(ObjectTypeDataOf<CustomPointDataViewModel>(placemark).DynamicProperties, "angle");
  // A missing property, text that is not a number, and infinite or NaN values share one fallback:
  // 0 degrees and a log entry. The lateral still loads.
  const auto angleDegrees = angleText ? ParseDouble(*angleText) : std::nullopt;
  if (angleDegrees && std::isfinite(*angleDegrees)) return static_cast<float>(*angleDegrees);
  Log().LogInfoFormat("The direction of lateral {0} is not known, 0 is used.", placemark.Id);
  return 0;
}

LoadedPlacemarkParts LateralObjectLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  constexpr float PIPE_DIAMETER = 0.1f;
  const PointGeometry& point = PointOf(*placemark, "Invalid geometry for the lateral.");
  const double recordedHeight = ShownHeight(*placemark, point);
  // A height of 0 is treated as an unknown depth and replaced. The height reference below is
  // chosen from the record, not from this value, so with the base class's test the default depth
  // is measured from the terrain.
  const double altitude = IsZeroAltitude(recordedHeight) ? DEFAULT_DEPTH : recordedHeight;
  const Vector3 position = GetWorldCoordinatesFromGeodetic({point.Latitude, point.Longitude, altitude}, origin);
  const std::string name = FormPlacemarkName(*placemark);
  const HeightReference heightReference = HeightReferenceFor(IsAbsoluteElevation(*placemark));

  const auto container = SceneObject::Create("Container");
  const auto lateral = SceneObject::Create(name, &*container);
  lateral->Add<PlacemarkController>();
  lateral->SetPosition(position + UP * heightReference.DefaultSurfaceHeight);
  // The rotation must be set before the mark is created, as the mark's end point is taken along
  // Forward().
  lateral->SetEuler({0, GetDirectionAngle(*placemark), 0});
  const auto pipe = PointsConfig::CreateBoundingBox(Point3DShape::Cylinder);
  pipe->SetParent(&*lateral, Keep::LocalPlacement);
  // The cylinder's length runs along its y axis. The rotation turns this axis horizontal, along
  // the lateral's direction, while LENGTH still goes into the y scale.
  pipe->SetLocalEuler({90, 0, 0});
  pipe->SetLocalScale({PIPE_DIAMETER, LENGTH, PIPE_DIAMETER});
  pipe->Get<MeshRenderer>()->SetSharedMaterial(
      NewPlacemarkMaterial(ColourOrFallback(*placemark, placemark->MainColor)));
  Log().LogInfoFormat("Load lateral with id {0}, external id {1}, coordinates {2} {3}, {4} {5}", placemark->Id,
                      placemark->ExternalId, point.Latitude, point.Longitude, lateral->Position().x,
                      lateral->Position().y);

  lateral->Add<OnSurfaceObject>().Init(altitude, heightReference);
  // Half of 0.1 m puts the marker 0.05 m above the pipe's axis, at its top.
  AddDepthMarker(*lateral, PIPE_DIAMETER / 2);
  // The depth in these two points has no effect, as CreateLineProjection sets its own heights.
  // Without a direction the line has no arrows.
  const auto groundMark =
      CreateLineProjection(*placemark, {position, position + lateral->Forward() * LENGTH}, 0, std::nullopt);
  ConfigureInformationHelper(*container, *lateral, *groundMark, *placemark, true);
  return {container, groundMark};
}

ThreeDimensionalObjectLoader::ThreeDimensionalObjectLoader(ISceneManager& sceneManager)
    : PlacemarkLoader(ObjectType::Point, sceneManager) {
  // FindLoaderForSubtype throws for a subtype without an entry here, so a new kind of point must
  // be added to this map.
  _3dObjectLoaders[PointSubtype::Object] = std::make_unique<ObjectPointLoader>(sceneManager);
  _3dObjectLoaders[PointSubtype::Manhole] = std::make_unique<OnGround3DObjectLoader>(sceneManager);
  _3dObjectLoaders[PointSubtype::Custom] = std::make_unique<LateralObjectLoader>(sceneManager);
}

PlacemarkLoader& ThreeDimensionalObjectLoader::FindLoaderForSubtype(const PlacemarkBaseDataViewModel& placemark) const {
  const auto* point = dynamic_cast<const PointDataViewModel*>(placemark.ObjectTypeData.get());
  // A record without point data goes to the loader for objects, so IsAbsoluteElevation also works
  // before RunLoad has filled in the data.
  const PointSubtype subtype = point ? point->PointSubtype() : PointSubtype::Object;
  const auto foundLoader = _3dObjectLoaders.find(subtype);
  if (foundLoader == _3dObjectLoaders.end())
    throw std::invalid_argument(Format("There is no loader for points of the subtype {0}.", subtype));
  return *foundLoader->second;
}

bool ThreeDimensionalObjectLoader::IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const {
  // Asks the loader that will place the object, since the root that the caller chooses must match
  // the one used for the object's heights.
  return FindLoaderForSubtype(placemark).IsAbsoluteElevation(placemark);
}

LoadedPlacemarkParts ThreeDimensionalObjectLoader::RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) {
  // A record without point data is shown as a pyramid with a width and height of 0.3 m. The data
  // is stored in the placemark itself, so the choice of loader and the object's name use it, and
  // the caller's record keeps it.
  if (!dynamic_cast<const PointDataViewModel*>(placemark->ObjectTypeData.get())) {
    const auto pyramidData = std::make_shared<ObjectPointDataViewModel>();
    pyramidData->ObjectType = ObjectType::Point;
    pyramidData->BoundingBoxShape = Point3DShape::SquarePyramid;
    pyramidData->BoundingBoxHeight = pyramidData->BoundingBoxWidth = 0.3;
    placemark->ObjectTypeData = pyramidData;
  }
  // Calls Load, not RunLoad, so that the chosen loader's own checks run before it reads the
  // record.
  return FindLoaderForSubtype(*placemark).Load(placemark, origin);
}

}  // namespace plom
