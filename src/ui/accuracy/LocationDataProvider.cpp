#include "LocationDataProvider.h"

#include "EngineLog.h"
#include "ErrorReason.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "Task.h"
#include "ThrowIfEmpty.h"

namespace plom {

LocationDataProvider::LocationDataProvider(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector,
                                           IGnssManager* gnssManager)
    : _geoidUndulationDetector(std::move(geoidUndulationDetector)), _gnssManager(gnssManager) {
  ThrowIfEmpty(_geoidUndulationDetector, "geoidUndulationDetector");
  ThrowIfEmpty(_gnssManager, "gnssManager");
}

RoutineOf<GnssDataDto> LocationDataProvider::GetGnssData(std::shared_ptr<const LocationDataProvider> provider,
                                                         LocationProviderMode mode) {
  const GnssData fix = provider->_gnssManager->ReadGnss();
  GnssDataDto data{fix.Latitude,  fix.Longitude,         fix.MetaInfo.Gga.Altitude, fix.MetaInfo.HorizontalAccuracy,
                   fix.IsValid(), fix.MetaInfo.IsTrusted};
  if (!fix.Altitude && data.Altitude == 0) data.Altitude.reset();  // 0: too few satellites for a height
  if (mode == LocationProviderMode::MockMode) {
    const GeoCoordinate user = SingletonOf<IUserLocationManager>().GetUserLocation().IgnoreAltitude();
    data.Latitude = user.Latitude;
    data.Longitude = user.Longitude;
    data.Altitude.reset();
    if (!SingletonOf<ISceneManager>().IsClearScene()) {
      const auto undulation = AsTask(provider->_geoidUndulationDetector->DetectUndulation(user));
      co_yield undulation.Run();
      if (undulation.IsFaulted())
        WriteLog(LogKind::Error, MessageOf(undulation.Exception()));
      else
        data.Altitude = SingletonOf<ISceneReferenceFrame>().GetEllipsoid().GetEllipsoidalHeightOfThePoint(
                            MainCamera().Position(), 0) -
                        undulation.Result();
    }
  }
  co_yield data;
}

}  // namespace plom
