// A position on the Earth in WGS84 degrees, with an optional altitude in metres. The caller decides what the altitude
// refers to.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>

namespace plom {

struct GeoCoordinate {
  static constexpr double COORDINATE_DELTA_PER_METER = 1e-5;  // about one metre, in degrees
  static constexpr double DEFAULT_PRECISION = 1e-7;  // degrees for latitude and longitude, metres for the altitude
  static constexpr double MIN_LATITUDE = -90;
  static constexpr double MAX_LATITUDE = 90;
  static constexpr double MIN_LONGITUDE = -180;
  static constexpr double MAX_LONGITUDE = 180;

  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;  // 0 if HasAltitude is false
  bool HasAltitude = false;

  GeoCoordinate() = default;
  // Throws std::out_of_range for latitudes beyond ±90° and longitudes beyond ±180°.
  GeoCoordinate(double latitude, double longitude, std::optional<double> altitude = {});

  GeoCoordinate IgnoreAltitude() const { return {Latitude, Longitude}; }

  // True if latitude, longitude and altitude each differ by less than the precision. A missing altitude counts as 0.
  bool EqualsWithPrecision(const GeoCoordinate& other, double precision) const;
  // Like EqualsWithPrecision(), but in metres for latitude and longitude. The altitude's precision is 1e-5 × metres.
  bool Equals(const GeoCoordinate& other, double metres) const;
  bool operator==(const GeoCoordinate& other) const { return EqualsWithPrecision(other, DEFAULT_PRECISION); }

  // Great-circle distance in metres.
  static double Distance(const GeoCoordinate& from, const GeoCoordinate& to);
};

// Add or subtract latitude, longitude and altitude. Latitudes are reflected at the poles, longitudes wrap round at
// ±180°. The result has an altitude if the left coordinate has one.
GeoCoordinate operator+(const GeoCoordinate& left, const GeoCoordinate& right);
GeoCoordinate operator-(const GeoCoordinate& left, const GeoCoordinate& right);

// Interpolates between two coordinates. Ratio 0 returns the first one, 1 the second. Always sets an altitude.
GeoCoordinate GeoCoordinateLerp(const GeoCoordinate& from, const GeoCoordinate& to, float ratio);

std::string ToText(const GeoCoordinate& coordinate);  // "latitude,longitude,altitude"

}  // namespace plom

template <>
struct std::hash<plom::GeoCoordinate> {
  std::size_t operator()(const plom::GeoCoordinate& coordinate) const noexcept {
    return std::hash<double>()(coordinate.Latitude) ^ std::hash<double>()(coordinate.Longitude);
  }
};
