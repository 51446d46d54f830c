/*
 * Converts positions between degrees, web-Mercator metres and the map's local coordinates, which
 * are metres relative to _mercatorCenter. The centre of the view follows from the map's
 * translation with its sign reversed.
 */
#include "MapPositionController.h"

#include <numbers>

#include "GpsUtils.h"
#include "Mercator.h"
#include "VectorExtensions.h"

namespace plom {

using std::numbers::pi;

// The equator gives log(tan(45 degrees)) = 0, but latitude -90 gives minus infinity, so callers
// must stay away from the poles.
Vector2d MapPositionController::GeoCoordinateToMercator(const GeoCoordinate& coordinate) {
  return {coordinate.Longitude * EARTH_SHIFT / 180,
          std::log(std::tan((coordinate.Latitude + 90) * pi / 360)) * EARTH_SHIFT / pi};
}

GeoCoordinate MapPositionController::MercatorToGeoCoordinates(const Vector2d& metres) {
  const double latitude = 2 * std::atan(std::exp(metres.y / EARTH_SHIFT * pi)) - pi / 2;
  // The clamp keeps the longitude valid when the position is beyond the edge of the world. The
  // latitude needs none, because atan() limits it.
  return {latitude * GpsUtils::RADIANS_TO_DEGREES, std::clamp(metres.x / EARTH_SHIFT * 180, -180.0, 180.0)};
}

Vector2 MapPositionController::GetCurrentLocalCoordinates() const {
  return ConvertDisplacementToPosition(Vector2(_rectTransformer->TranslationTransform->LocalPosition()));
}

Vector2 MapPositionController::GeoToLocalCoordinates(const GeoCoordinate& geoCoordinate) const {
  // The subtraction is done in double precision, before the conversion to float: above 16,777,216
  // metres, a float can no longer hold every whole metre.
  return ToVector2(GeoCoordinateToMercator(geoCoordinate) - _mercatorCenter);
}

GeoCoordinate MapPositionController::LocalToGeoCoordinate(const Vector2& position) const {
  return MercatorToGeoCoordinates(_mercatorCenter + ToVector2d(position));
}

void CentreMap(const IMapPositionController& map, const MapTransformer& transformer, const GeoCoordinate& place) {
  transformer.TranslationTransform->SetLocalPosition(
      Vector3(map.ConvertDisplacementToPosition(map.GeoToLocalCoordinates(place)), 0));
}

}  // namespace plom
