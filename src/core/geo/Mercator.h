// Web-Mercator projections: MercatorCalculator gives scene units relative to a map tile, MercatorProjection gives the
// pixels of an image.
#pragma once

#include <glm/glm.hpp>

#include "TileId.h"
#include "Vector2d.h"

namespace plom {

inline constexpr double EQUATORIAL_CIRCUMFERENCE_IN_METERS = 40075016.68557849;
inline constexpr double EARTH_SHIFT = 20037508.342789244;  // half the Earth's circumference in metres

class MercatorCalculator {
 public:
  // sceneTileSize: width of the origin tile in scene units.
  MercatorCalculator(const TileId& origin, float sceneTileSize);

  double OriginTileSize() const { return _originTileSize; }  // metres
  float TileSize() const { return _sceneUnitsPerMetre; }     // not a size, but scene units per metre
  // All widths are measured at the latitude of the origin tile. A tile has 256 x 256 pixels.
  double GetTileHorizontalDistance(int zoom) const;          // width of a tile in metres
  double GetTileOnePixelHorizontalDistance(int zoom) const;  // width of a pixel in metres
  double GetResolutionFromZoom(int zoom) const;              // width of a pixel in scene units

  // Convert coordinates to Mercator coordinates, whose unit is a metre at the origin tile's latitude, and back.
  Vector2d GeoCoordinateToMercator(const GeoCoordinate& coordinate) const;
  GeoCoordinate MercatorToGeoCoordinates(const Vector2d& mercator) const;
  // Convert coordinates to scene units east and north of the origin tile's centre, and back. The second function only
  // reads x and z of the position.
  glm::vec2 GeoToMapCoordinates(const GeoCoordinate& coordinate) const;
  GeoCoordinate MapToGeoCoordinates(const glm::vec3& localPosition) const;

 private:
  double GetEarthShift() const;

  double _initialLatitude;
  double _originTileSize;
  float _sceneUnitsPerMetre;
  Vector2d _originMercatorCenter;
};

class MercatorProjection {
 public:
  static constexpr double DEFAULT_WORLD_MAP_SIZE = 256;

  // Creates the projection for a map image with this centre and size. The image is magnified by 2^areaScale relative to
  // the map of the complete Earth.
  MercatorProjection(double centerLatitude, double centerLongitude, int areaWidthPx, int areaHeightPx, double areaScale,
                     double worldMapWidth = DEFAULT_WORLD_MAP_SIZE, double worldMapHeight = DEFAULT_WORLD_MAP_SIZE);

  // Convert coordinates to pixels of this image, where y points down, and back.
  glm::dvec2 GetPoint(double latitude, double longitude) const;
  GeoCoordinate GetLocation(double px, double py) const;
  // Convert coordinates to pixels of the map of the complete Earth, and back.
  glm::dvec2 ProjectLocation(double latitude, double longitude) const;
  GeoCoordinate ProjectPx(double px, double py) const;

 private:
  glm::dvec2 _imageCentre;
  double _areaScale;
  glm::dvec2 _worldMapSize;
  glm::dvec2 _centreOnWorldMap;
};

}  // namespace plom
