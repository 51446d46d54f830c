#include "DataCollectionUtils.h"

#include "Clock.h"
#include "ExecutionContext.h"
#include "GpsUtils.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"
#include "LogManager.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

bool IsZeroAltitude(double metres) { return std::abs(metres) < DataCollectionUtils::ALTITUDE_TOLERANCE; }

// Heights in the scene are measured from its roots, whatever altitude its origin was given with.
GeoCoordinate Origin() { return SingletonOf<IUserLocationManager>().GetOriginLocation().IgnoreAltitude(); }

double GroundHeightAt(const PointGeometry& point) {
  const ISceneManager& scene = SingletonOf<ISceneManager>();
  const Vector3 place = DataCollectionUtils::GetPosition({point.Latitude, point.Longitude}, false);
  const auto ground = scene.GetLandscape().FindSurfacePoint(place);
  return scene.GetEllipsoid().GetEllipsoidalHeightOfThePoint(ground.value_or(place), 0);
}

}  // namespace

GnssData DataCollectionUtils::ReadGnss(IGnssManager& gnssManager) {
  GnssData fix = gnssManager.ReadGnss();
  const double age = SecondsBetween(fix.CreationTimeUtc, CurrentClock().UtcNow());
  return age > LONGEST_FIX_AGE ? GnssData::InvalidData(fix.Latitude, fix.Longitude) : fix;
}

bool DataCollectionUtils::IsGnssDataValid(const GnssData& gnssData) {
  CompanyPtr company;
  ExecutionContext::Instance().TryGetProperty("ActiveCompany", company);
  const std::optional<double> limit = company ? company->DataCollectionMinAccuracy : std::nullopt;
  return gnssData.IsValid() && gnssData.MetaInfo.HorizontalAccuracy < limit.value_or(DEFAULT_MIN_ACCURACY);
}

Vector3 DataCollectionUtils::GetLocalPointFromGeodetic(const GeoCoordinate& coordinate,
                                                       const GeoCoordinate& coordinate0) {
  const Enu offset = GpsUtils::GeodeticToScene(coordinate, coordinate0);
  const bool isFlat = IsZeroAltitude(coordinate.Altitude) && IsZeroAltitude(coordinate0.Altitude);
  return Vector3(offset.East, isFlat ? 0 : offset.Up, offset.North);
}

Vector3 DataCollectionUtils::GetPosition(const GeoCoordinate& coordinate, bool isAbsoluteAltitude) {
  const ISceneManager& scene = SingletonOf<ISceneManager>();
  const Vector3 offset = GetLocalPointFromGeodetic(coordinate, Origin());
  if (isAbsoluteAltitude) return scene.GetEllipsoidalRootContainer().ToWorld(offset);
  const float userHeight = SingletonOf<IUserLocationManager>().GetUserHeight();
  return scene.GetLandscapeRelatedRootContainer().ToWorld(offset - UP * userHeight);
}

GeoCoordinate DataCollectionUtils::GetCoordinates(const Vector3& worldPosition) {
  const Vector3 local = SingletonOf<ISceneManager>().GetSceneRootContainer().ToLocal(worldPosition);
  const GeoCoordinate origin = Origin();
  const Geodetic place = GpsUtils::EnuToGeodetic({local.x, local.z, 0}, origin.Latitude, origin.Longitude, 0);
  return GeoCoordinate(place.Latitude, place.Longitude);
}

Vector3 DataCollectionUtils::GetUserPosition() {
  const Vector3 camera = MainCamera().Position();
  const float root = SingletonOf<ISceneManager>().GetLandscapeRelatedRootContainer().Position().y;
  return {camera.x, root - SingletonOf<IUserLocationManager>().GetUserHeight(), camera.z};
}

NewPosition DataCollectionUtils::GetUserLocation() {
  const GeoCoordinate place = GetCoordinates(GetUserPosition());
  return {place.Latitude, place.Longitude, 0};
}

Vector3 DataCollectionUtils::GetInitialPosition(const GeoCoordinate& location, bool isGnssDataValid) {
  if (!isGnssDataValid) return GetUserPosition();
  if (location.HasAltitude) return GetPosition(location, true);
  const Vector3 place = GetPosition(location, false);
  return SingletonOf<ISceneManager>().GetLandscape().FindSurfacePoint(place).value_or(place);
}

std::vector<AttributeFieldViewModel> DataCollectionUtils::GetAttributeFields(
    const PlacemarkFullDataViewModel& placemark, const JsonMap<AttributeInfoViewModel>& attributesInfos) {
  if (attributesInfos.size() > placemark.DynamicProperties.size())
    LogManager::GetLogger("DataCollectionUtils")
        ->LogError(
            "[DataCollectionUtils]: DynamicProperties should have more or the same count of the elements as in "
            "AttributesInfos");
  std::vector<AttributeFieldViewModel> fields;
  for (std::size_t i = 0; i < std::min(attributesInfos.size(), placemark.DescriptionData.size()); ++i) {
    const auto& [key, info] = attributesInfos[i];
    const KeyValue& description = placemark.DescriptionData[i];
    const auto* value = FindIn(placemark.DynamicProperties, key);
    fields.push_back({info, description.Key, key.empty() ? description.Key : key, value ? *value : description.Value});
  }
  return fields;
}

void DataCollectionUtils::KeepHeightsAsRecorded(PlacemarkDataViewModel& placemark,
                                                const PlacemarkDataViewModel& example) {
  const auto keep = [&](PointGeometry& point) {
    point.Altitude = AltitudeOnRecord(example, point.Altitude.value_or(0), GroundHeightAt(point));
  };
  if (auto* point = dynamic_cast<PointGeometry*>(placemark.Geometry.get())) {
    keep(*point);
    placemark.Altitude = *point->Altitude;
  } else if (auto* line = dynamic_cast<LineGeometry*>(placemark.Geometry.get())) {
    for (PointGeometry& vertex : line->Points) keep(vertex);
    if (!line->Points.empty()) placemark.Altitude = *line->Points.front().Altitude;
  }
}

}  // namespace plom
