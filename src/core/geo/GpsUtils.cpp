#include "GpsUtils.h"

#include <numbers>

namespace plom {
namespace {

constexpr double ONE_MINUS_E_SQ = 0.9933056199957392;
constexpr double E_SQ_A = 42697.67279723619;
constexpr double E_PRIME_SQ_B = 42841.31160397724;
constexpr double METRES_PER_DEGREE_OF_ARC = 60 * 1.1515 * 1609.344;

double PrimeVerticalRadius(double sinLatitude) {
  return GpsUtils::SEMIMAJOR_AXIS / std::sqrt(1 - GpsUtils::E_SQ * sinLatitude * sinLatitude);
}

double Cube(double value) { return value * value * value; }

}  // namespace

Ecef GpsUtils::GeodeticToEcef(double latitude, double longitude, double height) {
  const double phi = latitude * DEGREES_TO_RADIANS;
  const double lambda = longitude * DEGREES_TO_RADIANS;
  const double sinPhi = std::sin(phi);
  const double cosPhi = std::cos(phi);
  const double n = PrimeVerticalRadius(sinPhi);
  return {(n + height) * cosPhi * std::cos(lambda), (n + height) * cosPhi * std::sin(lambda),
          (n * ONE_MINUS_E_SQ + height) * sinPhi};
}

EnuFrame::EnuFrame(double latitude0, double longitude0, double height0)
    : _sinLatitude(std::sin(latitude0 * GpsUtils::DEGREES_TO_RADIANS)),
      _cosLatitude(std::cos(latitude0 * GpsUtils::DEGREES_TO_RADIANS)),
      _sinLongitude(std::sin(longitude0 * GpsUtils::DEGREES_TO_RADIANS)),
      _cosLongitude(std::cos(longitude0 * GpsUtils::DEGREES_TO_RADIANS)) {
  const double n = PrimeVerticalRadius(_sinLatitude);
  _origin = {(n + height0) * _cosLatitude * _cosLongitude, (n + height0) * _cosLatitude * _sinLongitude,
             (n * ONE_MINUS_E_SQ + height0) * _sinLatitude};
}

Enu EnuFrame::FromEcef(const Ecef& point) const {
  const double dx = point.X - _origin.X;
  const double dy = point.Y - _origin.Y;
  const double dz = point.Z - _origin.Z;
  return {-_sinLongitude * dx + _cosLongitude * dy,
          -_sinLatitude * _cosLongitude * dx - _sinLatitude * _sinLongitude * dy + _cosLatitude * dz,
          _cosLatitude * _cosLongitude * dx + _cosLatitude * _sinLongitude * dy + _sinLatitude * dz};
}

Enu EnuFrame::FromGeodetic(double latitude, double longitude, double height) const {
  return FromEcef(GpsUtils::GeodeticToEcef(latitude, longitude, height));
}

Ecef EnuFrame::ToEcef(const Enu& offset) const {
  const auto [e, n, u] = offset;
  return {_origin.X - _sinLongitude * e - _sinLatitude * _cosLongitude * n + _cosLatitude * _cosLongitude * u,
          _origin.Y + _cosLongitude * e - _sinLatitude * _sinLongitude * n + _cosLatitude * _sinLongitude * u,
          _origin.Z + _cosLatitude * n + _sinLatitude * u};
}

Enu GpsUtils::EcefToEnu(const Ecef& point, double latitude0, double longitude0, double height0) {
  return EnuFrame(latitude0, longitude0, height0).FromEcef(point);
}

Enu GpsUtils::GeodeticToEnu(double latitude, double longitude, double height, double latitude0, double longitude0,
                            double height0) {
  return EnuFrame(latitude0, longitude0, height0).FromGeodetic(latitude, longitude, height);
}

Ecef GpsUtils::EnuToEcef(const Enu& offset, double latitude0, double longitude0, double height0) {
  return EnuFrame(latitude0, longitude0, height0).ToEcef(offset);
}

Geodetic GpsUtils::EcefToGeodetic(const Ecef& point) {
  const double p = std::hypot(point.X, point.Y);
  const double theta = std::atan2(point.Z * SEMIMAJOR_AXIS, p * SEMIMINOR_AXIS);
  const double phi = std::atan2(point.Z + E_PRIME_SQ_B * Cube(std::sin(theta)), p - E_SQ_A * Cube(std::cos(theta)));
  const double lambda = std::atan2(point.Y, point.X);
  return {phi * 180 / std::numbers::pi, lambda * 180 / std::numbers::pi,
          p / std::cos(phi) - PrimeVerticalRadius(std::sin(phi))};
}

Geodetic GpsUtils::EnuToGeodetic(const Enu& offset, double latitude0, double longitude0, double height0) {
  return EcefToGeodetic(EnuToEcef(offset, latitude0, longitude0, height0));
}

double GpsUtils::GetDistance(double latitude1, double longitude1, double latitude2, double longitude2) {
  const double sinHalfDeltaPhi = std::sin((latitude2 - latitude1) * DEGREES_TO_RADIANS / 2);
  const double sinHalfDeltaLambda = std::sin((longitude2 - longitude1) * DEGREES_TO_RADIANS / 2);
  const double h = sinHalfDeltaPhi * sinHalfDeltaPhi + std::cos(latitude1 * DEGREES_TO_RADIANS) *
                                                           std::cos(latitude2 * DEGREES_TO_RADIANS) *
                                                           sinHalfDeltaLambda * sinHalfDeltaLambda;
  return 2 * std::asin(std::min(1.0, std::sqrt(h))) * 180 / std::numbers::pi * METRES_PER_DEGREE_OF_ARC;
}

Enu GpsUtils::GeodeticToScene(const GeoCoordinate& coordinate, const GeoCoordinate& origin) {
  Enu scenePosition = GeodeticToEnu(coordinate.Latitude, coordinate.Longitude, 0, origin.Latitude, origin.Longitude, 0);
  scenePosition.Up += coordinate.Altitude - origin.Altitude;
  return scenePosition;
}

GeoCoordinate GpsUtils::ConvertMetersToGeodetic(double northMetres, double eastMetres, double upMetres,
                                                double placeLatitude) {
  constexpr double HIGH_LATITUDE = 40;
  const double metresPerDegree = placeLatitude < HIGH_LATITUDE ? 111111.0 : 111319.5;
  return {northMetres / metresPerDegree, eastMetres / (metresPerDegree * std::cos(placeLatitude * DEGREES_TO_RADIANS)),
          upMetres};
}

double GeoUtils::GetDistanceBetweenTwoCoordinates(double latitude1, double longitude1, double latitude2,
                                                  double longitude2) {
  const double phi1 = GpsUtils::ConvertToRadians(latitude1);
  const double sinHalfDeltaPhi = std::sin(GpsUtils::ConvertToRadians(latitude2 - latitude1) / 2);
  const double sinHalfDeltaLambda = std::sin(GpsUtils::ConvertToRadians(longitude2 - longitude1) / 2);
  const double h =
      sinHalfDeltaPhi * sinHalfDeltaPhi + std::cos(phi1) * std::cos(phi1) * sinHalfDeltaLambda * sinHalfDeltaLambda;
  return 2 * std::asin(std::min(1.0, std::sqrt(h))) * GpsUtils::EARTH_RADIUS;
}

std::optional<float> GeoUtils::CalculateEllipsoidalCurvatureAtTheProjectionOfPoint(const glm::vec2& point,
                                                                                   const glm::vec2& origin) {
  return CurvatureDrop(glm::length(point - origin));
}

std::optional<float> GeoUtils::CurvatureDrop(double horizontalMetres) {
  constexpr double R = GpsUtils::EARTH_RADIUS;
  if (horizontalMetres > R) return {};
  return static_cast<float>(R - std::sqrt(R * R - horizontalMetres * horizontalMetres));
}

}  // namespace plom
