#include "Mercator.h"

#include <numbers>

#include "GpsUtils.h"

namespace plom {
namespace {
constexpr double PI = std::numbers::pi;
constexpr double TILE_PIXEL_SIZE = 256;
}  // namespace

MercatorCalculator::MercatorCalculator(const TileId& origin, float sceneTileSize)
    : _initialLatitude(origin.Center().Latitude),
      _originTileSize(GetTileHorizontalDistance(origin.Zoom())),
      _tileSize(static_cast<float>(sceneTileSize / _originTileSize)),
      _originMercatorCenter(GeoCoordinateToMercator(origin.Center())) {}

double MercatorCalculator::GetTileHorizontalDistance(int zoom) const {
  return std::cos(_initialLatitude * PI / 180) * EQUATORIAL_CIRCUMFERENCE_IN_METERS / std::exp2(zoom);
}

double MercatorCalculator::GetTileOnePixelHorizontalDistance(int zoom) const {
  return GetTileHorizontalDistance(zoom) / TILE_PIXEL_SIZE;
}

double MercatorCalculator::GetResolutionFromZoom(int zoom) const {
  return GetTileOnePixelHorizontalDistance(zoom) * _tileSize;
}

double MercatorCalculator::GetEarthShift() const { return std::cos(_initialLatitude * PI / 180) * EARTH_SHIFT; }

Vector2d MercatorCalculator::GeoCoordinateToMercator(const GeoCoordinate& coordinate) const {
  const double shift = GetEarthShift();
  return {coordinate.Longitude * shift / 180,
          std::log(std::tan((coordinate.Latitude + 90) * PI / 360)) / GpsUtils::DEGREES_TO_RADIANS * shift / 180};
}

GeoCoordinate MercatorCalculator::MercatorToGeoCoordinates(const Vector2d& mercator) const {
  const double shift = GetEarthShift();
  return {(2 * std::atan(std::exp(mercator.y / shift * PI)) - PI / 2) * GpsUtils::RADIANS_TO_DEGREES,
          mercator.x / shift * 180};
}

glm::vec2 MercatorCalculator::GeoToMapCoordinates(const GeoCoordinate& coordinate) const {
  const Vector2d offset = GeoCoordinateToMercator(coordinate) - _originMercatorCenter;
  return _tileSize * glm::vec2(offset.x, offset.y);
}

GeoCoordinate MercatorCalculator::MapToGeoCoordinates(const glm::vec3& localPosition) const {
  return MercatorToGeoCoordinates(Vector2d{localPosition.x, localPosition.z} / _tileSize + _originMercatorCenter);
}

MercatorProjection::MercatorProjection(double centerLatitude, double centerLongitude, int areaWidthPx, int areaHeightPx,
                                       double areaScale, double projectionWidth, double projectionHeight)
    : _areaCentre(areaWidthPx / 2, areaHeightPx / 2),
      _areaScale(std::exp2(areaScale)),
      _projectionSize(projectionWidth, projectionHeight),
      _projectionCenter(ProjectLocation(centerLatitude, centerLongitude)) {}

glm::dvec2 MercatorProjection::ProjectLocation(double latitude, double longitude) const {
  const double sine = std::sin(latitude * PI / 180);
  return {_projectionSize.x / 2 + _projectionSize.x / 360 * longitude,
          _projectionSize.y / 2 - _projectionSize.x / (2 * PI) * 0.5 * std::log((1 + sine) / (1 - sine))};
}

GeoCoordinate MercatorProjection::ProjectPx(double px, double py) const {
  const double radians = (py - _projectionSize.y / 2) / -(_projectionSize.x / (2 * PI));
  return {(2 * std::atan(std::exp(radians)) - PI / 2) * 180 / PI,
          (px - _projectionSize.x / 2) / (_projectionSize.x / 360)};
}

glm::dvec2 MercatorProjection::GetPoint(double latitude, double longitude) const {
  return (ProjectLocation(latitude, longitude) - _projectionCenter) * _areaScale + _areaCentre;
}

GeoCoordinate MercatorProjection::GetLocation(double px, double py) const {
  const glm::dvec2 projected = _projectionCenter + (glm::dvec2(px, py) - _areaCentre) / _areaScale;
  return ProjectPx(projected.x, projected.y);
}

}  // namespace plom
