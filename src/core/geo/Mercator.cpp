/*
 * Projects latitudes and longitudes with the web-Mercator formulas, and back. The scene calculator
 * shrinks the projection by the cosine of its origin latitude, so that lengths near the origin
 * tile are true metres, then subtracts the origin's centre and scales to scene units. The image
 * projection first works in pixels of a world map, then shifts and magnifies the result around the
 * image centre. Both only hold values that their constructors have fixed.
 */
#include "Mercator.h"

#include <numbers>

#include "GpsUtils.h"

namespace plom {
namespace {
constexpr double PI = std::numbers::pi;
constexpr double TILE_PIXEL_SIZE = 256;
}  // namespace

// The members depend on each other in their order of declaration: the tile size reads the
// latitude, the scale reads the tile size, and the Mercator centre reads the latitude through
// GetEarthShift.
MercatorCalculator::MercatorCalculator(const TileId& origin, float sceneTileSize)
    : _initialLatitude(origin.Center().Latitude),
      _originTileSize(GetTileHorizontalDistance(origin.Zoom())),
      _sceneUnitsPerMetre(static_cast<float>(sceneTileSize / _originTileSize)),
      _originMercatorCenter(GeoCoordinateToMercator(origin.Center())) {}

double MercatorCalculator::GetTileHorizontalDistance(int zoom) const {
  return std::cos(_initialLatitude * PI / 180) * EQUATORIAL_CIRCUMFERENCE_IN_METERS / std::exp2(zoom);
}

double MercatorCalculator::GetTileOnePixelHorizontalDistance(int zoom) const {
  return GetTileHorizontalDistance(zoom) / TILE_PIXEL_SIZE;
}

double MercatorCalculator::GetResolutionFromZoom(int zoom) const {
  return GetTileOnePixelHorizontalDistance(zoom) * _sceneUnitsPerMetre;
}

double MercatorCalculator::GetEarthShift() const { return std::cos(_initialLatitude * PI / 180) * EARTH_SHIFT; }

// The tangent is 1 at the equator, so y is 0 there. At latitude -90 it is 0, and y becomes minus
// infinity.
Vector2d MercatorCalculator::GeoCoordinateToMercator(const GeoCoordinate& coordinate) const {
  const double halfCircumference = GetEarthShift();
  return {coordinate.Longitude * halfCircumference / 180, std::log(std::tan((coordinate.Latitude + 90) * PI / 360)) /
                                                              GpsUtils::DEGREES_TO_RADIANS * halfCircumference / 180};
}

GeoCoordinate MercatorCalculator::MercatorToGeoCoordinates(const Vector2d& mercator) const {
  const double halfCircumference = GetEarthShift();
  return {(2 * std::atan(std::exp(mercator.y / halfCircumference * PI)) - PI / 2) * GpsUtils::RADIANS_TO_DEGREES,
          mercator.x / halfCircumference * 180};
}

glm::vec2 MercatorCalculator::GeoToMapCoordinates(const GeoCoordinate& coordinate) const {
  // The subtraction runs in double precision, because a float near 10 million metres only has
  // steps of 1 metre.
  const Vector2d metresFromOrigin = GeoCoordinateToMercator(coordinate) - _originMercatorCenter;
  return _sceneUnitsPerMetre * glm::vec2(metresFromOrigin.x, metresFromOrigin.y);
}

GeoCoordinate MercatorCalculator::MapToGeoCoordinates(const glm::vec3& localPosition) const {
  return MercatorToGeoCoordinates(Vector2d{localPosition.x, localPosition.z} / _sceneUnitsPerMetre +
                                  _originMercatorCenter);
}

MercatorProjection::MercatorProjection(double centerLatitude, double centerLongitude, int areaWidthPx, int areaHeightPx,
                                       double areaScale, double worldMapWidth, double worldMapHeight)
    : _imageCentre(areaWidthPx / 2, areaHeightPx / 2),
      _areaScale(std::exp2(areaScale)),
      _worldMapSize(worldMapWidth, worldMapHeight),
      _centreOnWorldMap(ProjectLocation(centerLatitude, centerLongitude)) {}

// The map's width sets the scale of both axes, so shapes keep their angles. The logarithm is
// subtracted because pixel rows count downwards. At latitude 90 the divisor is 0 and y is
// infinite.
glm::dvec2 MercatorProjection::ProjectLocation(double latitude, double longitude) const {
  const double sinLatitude = std::sin(latitude * PI / 180);
  return {_worldMapSize.x / 2 + _worldMapSize.x / 360 * longitude,
          _worldMapSize.y / 2 - _worldMapSize.x / (2 * PI) * 0.5 * std::log((1 + sinLatitude) / (1 - sinLatitude))};
}

GeoCoordinate MercatorProjection::ProjectPx(double px, double py) const {
  const double mercatorY = (py - _worldMapSize.y / 2) / -(_worldMapSize.x / (2 * PI));
  return {(2 * std::atan(std::exp(mercatorY)) - PI / 2) * 180 / PI,
          (px - _worldMapSize.x / 2) / (_worldMapSize.x / 360)};
}

glm::dvec2 MercatorProjection::GetPoint(double latitude, double longitude) const {
  return (ProjectLocation(latitude, longitude) - _centreOnWorldMap) * _areaScale + _imageCentre;
}

GeoCoordinate MercatorProjection::GetLocation(double px, double py) const {
  const glm::dvec2 worldMapPoint = _centreOnWorldMap + (glm::dvec2(px, py) - _imageCentre) / _areaScale;
  return ProjectPx(worldMapPoint.x, worldMapPoint.y);
}

}  // namespace plom
