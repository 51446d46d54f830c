// The one source of terrain and heights.
#pragma once

#include <optional>
#include <string>

#include "GeoCoordinate.h"
#include "Geodata.h"
#include "Guid.h"
#include "Routine.h"

namespace plom {

// Heights are a float in metres. A custom provider is the company's own source of them.
class ILandscapeApiFacade {
 public:
  virtual ~ILandscapeApiFacade() = default;

  virtual Routine GetGeoidUndulationAtPoint(const GeoCoordinate& coordinate) const = 0;
  virtual Routine GetOrthometricHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                              std::optional<Guid> customElevationProvider) const = 0;
  virtual Routine GetEllipsoidalHeightAtPoint(const std::string& companySlug, const GeoCoordinate& coordinate,
                                              std::optional<Guid> customElevationProvider) const = 0;
  // ElevationData of gridSize + 1 rows and columns.
  virtual Routine GetElevationDataForBBox(double minLatitude, double minLongitude, double maxLatitude,
                                          double maxLongitude, int gridSize, ElevationType elevationType) const = 0;
  // EllipsoidData, always square. The tile's id is its ToText.
  virtual Routine GetTileData(const std::string& companySlug, TileDataType tileDataType,
                              std::optional<Guid> customElevationProvider, const std::string& tileId) const = 0;
};

}  // namespace plom
