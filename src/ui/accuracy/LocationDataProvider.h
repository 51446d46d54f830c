// Provides the position that the accuracy bubbles show: the latest fix, or the user's position in the corrected scene.
#pragma once

#include <memory>
#include <optional>

#include "IGeoidUndulationDetector.h"
#include "IGnssManager.h"
#include "ISceneManager.h"
#include "IUserLocationManager.h"

namespace plom {

enum class LocationProviderMode {
  Internal,  // the latest fix
  MockMode   // the user's position in the corrected scene
};
PLOM_DESCRIBE_ENUM(LocationProviderMode, Internal, MockMode)

struct GnssDataDto {
  double Latitude = 0;
  double Longitude = 0;
  std::optional<double> Altitude;  // metres above the geoid
  double HorizontalAccuracy = 0;   // metres
  bool IsValid = false;
  bool IsTrusted = false;  // false if the accuracy is unreliable
};

class LocationDataProvider {
 public:
  LocationDataProvider(std::shared_ptr<IGeoidUndulationDetector> geoidUndulationDetector, IGnssManager* gnssManager);

  IGnssManager& Gnss() const { return *_gnssManager; }
  // Returns the data for a bubble. The altitude is empty if it is unknown, or if MockMode is used without a scene.
  static RoutineOf<GnssDataDto> GetGnssData(std::shared_ptr<const LocationDataProvider> provider,
                                            LocationProviderMode mode);

 private:
  const std::shared_ptr<IGeoidUndulationDetector> _geoidUndulationDetector;
  const Ref<IGnssManager> _gnssManager;
};

}  // namespace plom
