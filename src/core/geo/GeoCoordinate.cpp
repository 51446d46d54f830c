#include "GeoCoordinate.h"

#include <charconv>

#include "GpsUtils.h"
#include "Vector2d.h"

namespace plom {
namespace {

std::string FormatNumber(double value) {
  constexpr int DIGITS = 15;
  char text[32];
  const auto textEnd = std::to_chars(text, text + sizeof text, value, std::chars_format::general, DIGITS).ptr;
  return {text, textEnd};
}

GeoCoordinate WrapCoordinate(double latitude, double longitude, std::optional<double> altitude) {
  constexpr double HALF_CIRCLE = 180;
  if (latitude > GeoCoordinate::MAX_LATITUDE)
    latitude = HALF_CIRCLE - latitude;
  else if (latitude < GeoCoordinate::MIN_LATITUDE)
    latitude = -HALF_CIRCLE - latitude;
  if (std::abs(longitude) > GeoCoordinate::MAX_LONGITUDE) longitude = std::remainder(longitude, 2 * HALF_CIRCLE);
  return {latitude, longitude, altitude};
}

}  // namespace

GeoCoordinate::GeoCoordinate(double latitude, double longitude, std::optional<double> altitude)
    : Latitude(latitude), Longitude(longitude), Altitude(altitude.value_or(0)), HasAltitude(altitude.has_value()) {
  if (!(latitude >= MIN_LATITUDE && latitude <= MAX_LATITUDE))
    throw std::out_of_range("Latitude should be in range [-90;90]");
  if (!(longitude >= MIN_LONGITUDE && longitude <= MAX_LONGITUDE))
    throw std::out_of_range("Longitude should be in range [-180;180]");
}

bool GeoCoordinate::EqualsWithPrecision(const GeoCoordinate& other, double precision) const {
  return std::abs(Latitude - other.Latitude) < precision && std::abs(Longitude - other.Longitude) < precision &&
         std::abs(Altitude - other.Altitude) < precision;
}

bool GeoCoordinate::Equals(const GeoCoordinate& other, double metres) const {
  return EqualsWithPrecision(other, metres * COORDINATE_DELTA_PER_METER);
}

double GeoCoordinate::Distance(const GeoCoordinate& from, const GeoCoordinate& to) {
  return GpsUtils::GetDistance(from.Latitude, from.Longitude, to.Latitude, to.Longitude);
}

GeoCoordinate operator+(const GeoCoordinate& left, const GeoCoordinate& right) {
  return WrapCoordinate(left.Latitude + right.Latitude, left.Longitude + right.Longitude,
                        left.HasAltitude ? std::optional(left.Altitude + right.Altitude) : std::nullopt);
}

GeoCoordinate operator-(const GeoCoordinate& left, const GeoCoordinate& right) {
  return WrapCoordinate(left.Latitude - right.Latitude, left.Longitude - right.Longitude,
                        left.HasAltitude ? std::optional(left.Altitude - right.Altitude) : std::nullopt);
}

GeoCoordinate GeoCoordinateLerp(const GeoCoordinate& from, const GeoCoordinate& to, float ratio) {
  return {Mathd::Lerp(from.Latitude, to.Latitude, ratio), Mathd::Lerp(from.Longitude, to.Longitude, ratio),
          Mathd::Lerp(from.Altitude, to.Altitude, ratio)};
}

std::string ToText(const GeoCoordinate& coordinate) {
  return FormatNumber(coordinate.Latitude) + "," + FormatNumber(coordinate.Longitude) + "," +
         FormatNumber(coordinate.Altitude);
}

}  // namespace plom
