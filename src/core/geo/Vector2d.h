// A point in a plane, in double precision: x = longitude and y = latitude when it stands for a place on the Earth.
#pragma once

#include <string>

#include "GeoCoordinate.h"

namespace plom {

struct Vector2d {
  static constexpr double kEpsilon = 1e-8;

  double x = 0;
  double y = 0;
  double Altitude = 0;  // carried along; arithmetic drops it

  double SquaredMagnitude() const { return x * x + y * y; }
  double Magnitude() const { return std::sqrt(SquaredMagnitude()); }

  // Within 1e-8 in each direction. operator== is stricter: it measures the distance.
  bool Equals(const Vector2d& other) const {
    return std::abs(x - other.x) < kEpsilon && std::abs(y - other.y) < kEpsilon;
  }

  static Vector2d FromGeoCoordinate(const GeoCoordinate& c) { return {c.Longitude, c.Latitude, c.Altitude}; }
  GeoCoordinate ToGeoCoordinate() const { return {y, x, Altitude}; }  // always with an altitude

  static double Dot(const Vector2d& a, const Vector2d& b) { return a.x * b.x + a.y * b.y; }
  static double Distance(const Vector2d& a, const Vector2d& b);
  // How far along the way from one point to the other a third one lies, as a share; before the start it counts as
  // behind it.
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

// A box in the plane.
struct PlaneBounds {
  Vector2d Min, Max, Size, Center;

  PlaneBounds() = default;
  PlaneBounds(const Vector2d& min, const Vector2d& size)
      : Min(min), Max(min + size), Size{std::abs(size.x), std::abs(size.y)}, Center(min + size / 2) {}
};

struct Mathd {
  static double Clamp01(double value) { return value < 0 ? 0 : std::min(value, 1.0); }
  static double Lerp(double from, double to, double share) { return from + (to - from) * Clamp01(share); }
};

// The element behind or before an index of a closed ring.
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
