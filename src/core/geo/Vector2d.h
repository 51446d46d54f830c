// A point in a plane, in double precision. For a position on the Earth, x is the longitude and y the latitude.
#pragma once

#include <string>

#include "GeoCoordinate.h"

namespace plom {

struct Vector2d {
  static constexpr double kEpsilon = 1e-8;

  double x = 0;
  double y = 0;
  double Altitude = 0;  // operators set it to 0

  double SquaredMagnitude() const { return x * x + y * y; }
  double Magnitude() const { return std::sqrt(SquaredMagnitude()); }

  // True if x and y each differ by less than 1e-8. operator== is stricter: the points' distance must be less than 1e-8.
  bool Equals(const Vector2d& other) const {
    return std::abs(x - other.x) < kEpsilon && std::abs(y - other.y) < kEpsilon;
  }

  static Vector2d FromGeoCoordinate(const GeoCoordinate& c) { return {c.Longitude, c.Latitude, c.Altitude}; }
  GeoCoordinate ToGeoCoordinate() const { return {y, x, Altitude}; }  // always has an altitude

  static double Dot(const Vector2d& a, const Vector2d& b) { return a.x * b.x + a.y * b.y; }
  static double Distance(const Vector2d& a, const Vector2d& b);
  // Projects the point onto the infinite line through `from` and `to`. Returns the projected point's distance from
  // `from`, divided by the distance between `from` and `to`, but at most 1. The result is positive on both sides of
  // `from`.
  static double InverseLerp(const Vector2d& from, const Vector2d& to, const Vector2d& point);
};

inline Vector2d operator+(const Vector2d& a, const Vector2d& b) { return {a.x + b.x, a.y + b.y}; }
inline Vector2d operator-(const Vector2d& a, const Vector2d& b) { return {a.x - b.x, a.y - b.y}; }
inline Vector2d operator/(const Vector2d& a, double divisor) { return {a.x / divisor, a.y / divisor}; }
inline bool operator==(const Vector2d& a, const Vector2d& b) {
  return (a - b).SquaredMagnitude() < Vector2d::kEpsilon * Vector2d::kEpsilon;
}

inline double Vector2d::Distance(const Vector2d& a, const Vector2d& b) { return (a - b).Magnitude(); }
inline double Vector2d::InverseLerp(const Vector2d& from, const Vector2d& to, const Vector2d& point) {
  return std::min(std::abs(Dot(point - from, to - from) / Dot(to - from, to - from)), 1.0);
}

std::string ToText(const Vector2d& vector);  // "1.23457,-2.00000"

// A rectangle in the plane.
struct PlaneBounds {
  Vector2d Min, Max, Size, Center;

  PlaneBounds() = default;
  PlaneBounds(const Vector2d& min, const Vector2d& size)
      : Min(min), Max(min + size), Size{std::abs(size.x), std::abs(size.y)}, Center(min + size / 2) {}
};

struct Mathd {
  static double Clamp01(double value) { return value < 0 ? 0 : std::min(value, 1.0); }
  static double Lerp(double from, double to, double ratio) { return from + (to - from) * Clamp01(ratio); }
};

// Return the next or previous element of a closed ring, where the first element follows the last.
template <class List>
auto NextOrFirst(const List& list, std::size_t index) {
  using Element = std::decay_t<decltype(list[0])>;
  return list.empty() ? Element() : index + 1 == list.size() ? list[0] : list[index + 1];
}
template <class List>
auto PreviousOrLast(const List& list, std::size_t index) {
  using Element = std::decay_t<decltype(list[0])>;
  return list.empty() ? Element() : index == 0 ? list[list.size() - 1] : list[index - 1];
}

}  // namespace plom
