// A place on the Earth: WGS84 degrees with an optional altitude in metres, whose reference is the caller's business.
#pragma once

#include <optional>
#include <stdexcept>
#include <string>

namespace plom {

struct GeoCoordinate {
  static constexpr double COORDINATE_DELTA_PER_METER = 1e-5;  // degrees
  static constexpr double DEFAULT_PRECISION = 1e-7;           // degrees
  static constexpr double MIN_LATITUDE = -90;
  static constexpr double MAX_LATITUDE = 90;
  static constexpr double MIN_LONGITUDE = -180;
  static constexpr double MAX_LONGITUDE = 180;

  double Latitude = 0;
  double Longitude = 0;
  double Altitude = 0;  // 0 when absent
  bool HasAltitude = false;

  GeoCoordinate() = default;
  // std::out_of_range beyond ±90° and ±180°.
  GeoCoordinate(double latitude, double longitude, std::optional<double> altitude = {});

  GeoCoordinate IgnoreAltitude() const { return {Latitude, Longitude}; }

  // Each of the three within the precision; an absent altitude counts as 0.
  bool EqualsWithPrecision(const GeoCoordinate& other, double precision) const;
  bool Equals(const GeoCoordinate& other, double metres) const;
  bool operator==(const GeoCoordinate& other) const { return EqualsWithPrecision(other, DEFAULT_PRECISION); }

  // Great-circle distance in metres.
  static double Distance(const GeoCoordinate& from, const GeoCoordinate& to);
};

// Latitudes fold at the poles, longitudes wrap; the altitude is there when the left one has it.
GeoCoordinate operator+(const GeoCoordinate& left, const GeoCoordinate& right);
GeoCoordinate operator-(const GeoCoordinate& left, const GeoCoordinate& right);

// Every part at that share of the way, 0 to 1; the result always has an altitude.
GeoCoordinate GeoCoordinateLerp(const GeoCoordinate& from, const GeoCoordinate& to, float share);

std::string ToText(const GeoCoordinate& coordinate);  // "latitude,longitude,altitude"

}  // namespace plom

template <>
struct std::hash<plom::GeoCoordinate> {
  std::size_t operator()(const plom::GeoCoordinate& coordinate) const noexcept {
    return std::hash<double>()(coordinate.Latitude) ^ std::hash<double>()(coordinate.Longitude);
  }
};
