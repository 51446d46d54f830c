// Loads terrain tiles and heights.
#pragma once

#include <optional>
#include <string>

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "Guid.h"
#include "Routine.h"

namespace plom {

// Heights are in metres. A custom provider is the company's own source of heights.
class ILandscapeApiFacade {
 public:
  virtual ~ILandscapeApiFacade() = default;

  virtual RoutineOf<float> GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const = 0;
  virtual RoutineOf<float> GetOrthometricHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                                       std::optional<Guid> customElevationProvider) const = 0;
  virtual RoutineOf<float> GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                                       std::optional<Guid> customElevationProvider) const = 0;
  // The result has gridSize + 1 rows and columns.
  virtual RoutineOf<ElevationData> GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude,
                                                           double maxLongitude, int gridSize,
                                                           ElevationType elevationType) const = 0;
  // Returns a square grid of heights. For the id, pass ToText() of a TileId.
  virtual RoutineOf<EllipsoidData> GetTileData(const std::string& companySlug, TileDataType tileDataType,
                                               std::optional<Guid> customElevationProvider,
                                               const std::string& tileId) const = 0;
};

}  // namespace plom
