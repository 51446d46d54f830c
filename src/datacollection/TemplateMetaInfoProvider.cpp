#include "TemplateMetaInfoProvider.h"

#include "DataCollectionUtils.h"
#include "ISceneReferenceFrame.h"
#include "NotifyUser.h"
#include "Scene.h"
#include "SceneExtensions.h"

namespace plom {

TemplateMetaInfoProvider::TemplateMetaInfoProvider(const GeoCoordinate& location, const std::optional<GnssData>& fix,
                                                   double poleHeight)
    : _pointerLocation{location.Latitude, location.Longitude, location.Altitude} {
  if (std::abs(location.Altitude) <= DataCollectionUtils::ALTITUDE_TOLERANCE) _pointerLocation.AltOrNull = 0;
  if (fix) _metaInfo = {NewPosition{fix->Latitude, fix->Longitude, fix->Altitude}, poleHeight, false};
}

PointDto TemplateMetaInfoProvider::ToPoint(const Vector3& position) const {
  if (!_metaInfo.ManualCorrection) return PointDto(_pointerLocation, _metaInfo);
  const GeoCoordinate location = DataCollectionUtils::GetCoordinates(position);
  const bool isOnTerrain = std::abs(position.y) < DataCollectionUtils::ALTITUDE_TOLERANCE;
  const IEllipsoidDataDetector& ellipsoid = SingletonOf<ISceneReferenceFrame>().GetEllipsoid();
  const double altitude = isOnTerrain ? 0 : ellipsoid.GetEllipsoidalHeightOfThePoint(position, 0);
  return PointDto({location.Latitude, location.Longitude, altitude}, _metaInfo);
}

PoleHeightDetector::PoleHeightDetector(Ref<IArPlaneDetector> arPlaneDetector, const ApplicationOptions& options)
    : _arPlaneDetector(std::move(arPlaneDetector)),
      _phoneHeightOnPole(options.PhoneHeightOnPole()),
      _antennaHeightAbovePhone(options.AntennaPositionOffset.value_or(AntennaPositionOffset()).Offset.y) {}

float PoleHeightDetector::GetPoleHeight() const {
  return (_phoneHeightOnPole ? *_phoneHeightOnPole : GetHeightInPoint(MainCamera().Position())) +
         _antennaHeightAbovePhone;
}

float PoleHeightDetector::GetHeightInPoint(const Vector3& point) const {
  constexpr float MIN_DETECTED_HEIGHT = 1e-5f;  // metres; the plane detector returns 0 if there is no plane
  const float heightAbovePlane = _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint(point) : 0;
  if (std::abs(heightAbovePlane) > MIN_DETECTED_HEIGHT) return heightAbovePlane;
  NotifyUser(NotificationType::Warning, "Placement/no_ground");
  return SingletonOf<ISceneReferenceFrame>().HeightAboveTerrain(point);
}

}  // namespace plom
