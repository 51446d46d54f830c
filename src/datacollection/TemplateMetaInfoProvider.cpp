#include "TemplateMetaInfoProvider.h"

#include "DataCollectionUtils.h"
#include "ISceneFrame.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TellUser.h"

namespace plom {

TemplateMetaInfoProvider::TemplateMetaInfoProvider(GnssMode currentGnssMode,
                                                   const std::optional<GnssData>& initialGnssData, double poleHeight,
                                                   const GeoCoordinate& initialLocation)
    : _gnssMode(currentGnssMode) {
  const bool isZero = std::abs(initialLocation.Altitude) <= DataCollectionUtils::ALTITUDE_TOLERANCE;
  _actualLocation = {initialLocation.Latitude, initialLocation.Longitude, isZero ? 0 : initialLocation.Altitude};
  _isLastReadDataValid = initialGnssData && IsGnssDataValid(*initialGnssData);
  if (!_isLastReadDataValid) return;
  _metaInfo.GnssCoordinateOrNull =
      NewPosition{initialGnssData->Latitude, initialGnssData->Longitude, initialGnssData->Altitude};
  _metaInfo.PoleHeight = poleHeight;
}

bool TemplateMetaInfoProvider::IsGnssDataValid(const GnssData& gnssData) const {
  return _gnssMode == GnssMode::ExternalOnly && DataCollectionUtils::IsGnssDataValid(gnssData);
}

GeoCoordinate TemplateMetaInfoProvider::ActualGeoLocation() const {
  return {_actualLocation.Lat, _actualLocation.Long, _actualLocation.AltOrNull};
}

void TemplateMetaInfoProvider::SetMetaInfo(const GnssData& gnssData) {
  _isLastReadDataValid = IsGnssDataValid(gnssData);
  if (!_isLastReadDataValid) {
    _metaInfo = {};
    return;
  }
  _actualLocation = {gnssData.Latitude, gnssData.Longitude, gnssData.Altitude};
  _metaInfo.GnssCoordinateOrNull = _actualLocation;
  _metaInfo.ManualCorrection = false;
  UpdateActualLocationAltitude();
}

void TemplateMetaInfoProvider::SetPoleHeight(double metres) {
  if (!_isLastReadDataValid) return;
  _metaInfo.PoleHeight = metres;
  UpdateActualLocationAltitude();
}

void TemplateMetaInfoProvider::UpdateActualLocationAltitude() {
  const auto& fix = _metaInfo.GnssCoordinateOrNull;
  if (fix && fix->AltOrNull) _actualLocation.AltOrNull = *fix->AltOrNull - _metaInfo.PoleHeight;
}

void TemplateMetaInfoProvider::WritePosition(const Vector3& position) {
  const GeoCoordinate place = DataCollectionUtils::GetCoordinates(position);
  const bool isOnTerrain = std::abs(position.y) < DataCollectionUtils::ALTITUDE_TOLERANCE;
  const IEllipsoidDataDetector& ellipsoid = SingletonOf<ISceneFrame>().GetEllipsoid();
  _actualLocation = {place.Latitude, place.Longitude,
                     isOnTerrain ? 0 : ellipsoid.GetEllipsoidalHeightOfThePoint(position, 0)};
}

void TemplateMetaInfoProvider::WritePositionManually(const Vector3& position) {
  WritePosition(position);
  _metaInfo.ManualCorrection = true;
}

PoleHeightDetector::PoleHeightDetector(Ref<IArPlaneDetector> arPlaneDetector, const ApplicationOptions& options)
    : _arPlaneDetector(std::move(arPlaneDetector)),
      _heightOnPole(options.HeightOnPole()),
      _antennaOffset(options.AntennaPositionOffset.value_or(AntennaPositionOffset()).Offset.y) {}

float PoleHeightDetector::GetPoleHeight() const {
  return (_heightOnPole ? *_heightOnPole : GetHeightInPoint(MainCamera().Position())) + _antennaOffset;
}

float PoleHeightDetector::GetHeightInPoint(const Vector3& point) const {
  constexpr float NOTHING = 1e-5f;
  const float height = _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint(point) : 0;
  if (std::abs(height) > NOTHING) return height;
  TellUser(NotificationType::Warning, "Placement/no_ground");
  return SingletonOf<ISceneFrame>().HeightAboveTrueGround(point);
}

}  // namespace plom
