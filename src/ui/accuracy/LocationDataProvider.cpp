/*
 * Collects the position data for a bubble from the latest GNSS fix. In MockMode the coordinates
 * and the height come from the user's place in the scene instead, while accuracy, validity and
 * trust are still those of the fix. The routine may first yield a wait for the geoid undulation,
 * and yields the data last.
 */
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

// The provider is passed as a shared pointer by value, so it stays alive while the routine is
// suspended.
RoutineOf<GnssDataDto> LocationDataProvider::GetGnssData(std::shared_ptr<const LocationDataProvider> provider,
                                                         LocationProviderMode mode) {
  const GnssData fix = provider->_gnssManager->ReadGnss();
  GnssDataDto bubbleData{
      fix.Latitude,  fix.Longitude,         fix.MetaInfo.Gga.Altitude, fix.MetaInfo.HorizontalAccuracy,
      fix.IsValid(), fix.MetaInfo.IsTrusted};
  // Removes the altitude 0 if the fix has no height, because receivers report 0 while they have too few satellites for
  // a height.
  if (!fix.Altitude && bubbleData.Altitude == 0) bubbleData.Altitude.reset();
  if (mode == LocationProviderMode::MockMode) {
    const GeoCoordinate userPosition = SingletonOf<IUserLocationManager>().GetUserLocation().IgnoreAltitude();
    bubbleData.Latitude = userPosition.Latitude;
    bubbleData.Longitude = userPosition.Longitude;
    // The height of the fix does not belong to the user's position. The altitude stays empty if
    // the scene is clear or the undulation cannot be found.
    bubbleData.Altitude.reset();
    if (!SingletonOf<ISceneManager>().IsClearScene()) {
      // The height above the geoid is the ellipsoidal height minus the undulation: 150 m with an
      // undulation of 45 m gives 105 m. A failure is only logged, so the coordinates are still
      // delivered.
      const auto undulationTask = AsTask(provider->_geoidUndulationDetector->DetectUndulation(userPosition));
      co_yield undulationTask.Run();
      if (undulationTask.IsFaulted())
        WriteLog(LogKind::Error, MessageOf(undulationTask.Exception()));
      else
        bubbleData.Altitude = SingletonOf<ISceneReferenceFrame>().GetEllipsoid().GetEllipsoidalHeightOfThePoint(
                                  MainCamera().Position(), 0) -
                              undulationTask.Result();
    }
  }
  co_yield bubbleData;
}

}  // namespace plom
