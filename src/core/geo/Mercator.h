// Web-Mercator planes: one anchored at a tile and scaled to the scene, one in pixels around a centre.
#pragma once

#include <glm/glm.hpp>

#include "TileId.h"
#include "Vector2d.h"

namespace plom {

inline constexpr double EQUATORIAL_CIRCUMFERENCE_IN_METERS = 40075016.68557849;
inline constexpr double EARTH_SHIFT = 20037508.342789244;  // half the circumference

class MercatorCalculator {
 public:
  // sceneTileSize: how wide the origin tile is in scene units.
  MercatorCalculator(const TileId& origin, float sceneTileSize);

  double OriginTileSize() const { return _originTileSize; }  // metres
  float TileSize() const { return _tileSize; }               // scene units for each metre
  // Metres and scene units that a tile or a pixel (256 a tile) of another level takes at the origin's latitude.
  double GetTileHorizontalDistance(int zoom) const;
  double GetTileOnePixelHorizontalDistance(int zoom) const;
  double GetResolutionFromZoom(int zoom) const;

  Vector2d GeoCoordinateToMercator(const GeoCoordinate& coordinate) const;
  GeoCoordinate MercatorToGeoCoordinates(const Vector2d& mercator) const;
  // On the map's plane about the origin tile's centre; back from a scene position's x and z.
  glm::vec2 GeoToMapCoordinates(const GeoCoordinate& coordinate) const;
  GeoCoordinate MapToGeoCoordinates(const glm::vec3& localPosition) const;

 private:
  double GetEarthShift() const;

  double _initialLatitude;
  double _originTileSize;
  float _tileSize;
  Vector2d _originMercatorCenter;
};

class MercatorProjection {
 public:
  static constexpr double DEFAULT_PROJECTION_SIZE = 256;

  // An area of pixels around a centre, 2^areaScale times as large as the projection's own.
  MercatorProjection(double centerLatitude, double centerLongitude, int areaWidthPx, int areaHeightPx, double areaScale,
                     double projectionWidth = DEFAULT_PROJECTION_SIZE,
                     double projectionHeight = DEFAULT_PROJECTION_SIZE);

  // Pixels of the area, y down.
  glm::dvec2 GetPoint(double latitude, double longitude) const;
  GeoCoordinate GetLocation(double px, double py) const;
  // Pixels of the whole projection.
  glm::dvec2 ProjectLocation(double latitude, double longitude) const;
  GeoCoordinate ProjectPx(double px, double py) const;

 private:
  glm::dvec2 _areaHalf;
  double _areaScale;
  glm::dvec2 _projectionSize;
  glm::dvec2 _projectionCenter;
};

}  // namespace plom
