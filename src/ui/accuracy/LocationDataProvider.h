// What an accuracy bubble shows: the fix itself, or the user's place as the corrected scene has it.
#pragma once

#include <memory>
#include <optional>

#include "IGeoidUndulationDetector.h"
#include "IGnssManager.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"

namespace plom {

enum class LocationProviderMode {
  Internal,  // the fix
  MockMode   // the user in the scene
};
PLOM_DESCRIBE_ENUM(LocationProviderMode, Internal, MockMode)

struct GnssDataDto {
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude;  // metres above the geoid
  double HorizontalAccuracy = 0;   // metres
  bool IsValid = false;
  bool IsTrusted = false;
};

class LocationDataProvider {
 public:
  LocationDataProvider(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, IGnssManager* gnssManager);

  IGnssManager& Gnss() const { return *_gnssManager; }
  // Without an altitude while no scene stands, or when its height cannot be told.
  static RoutineOf<GnssDataDto> GetGnssData(std::shared_ptr<const LocationDataProvider> provider,
                                            LocationProviderMode mode);

 private:
  const std::shared_ptr<IGeoidUndulationDetector> _geoidUndulationDetector;
  const Ref<IGnssManager> _gnssManager;
};

}  // namespace plom
