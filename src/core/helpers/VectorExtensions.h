// Helper functions for vectors in the scene, where x and z are horizontal and y points up.
#pragma once

#include <limits>

#include "Placement.h"
#include "Vector2d.h"

namespace plom {

inline Vector3 SkipY(const Vector3& v) { return {v.x, 0, v.z}; }
inline Vector3 XyToXz(const Vector2& w, float y) { return {w.x, y, w.y}; }
inline Vector2d ToVector2d(const Vector2& w) { return {w.x, w.y}; }
inline Vector2d ToVector2d(const Vector3& v) { return {v.x, v.z}; }
inline Vector2 ToVector2(const Vector2d& v) { return {static_cast<float>(v.x), static_cast<float>(v.y)}; }
inline Vector2 ToVector2Xz(const Vector3& v) { return {v.x, v.z}; }
inline Vector4 ToVector4(const Vector3& v) { return {v, 0}; }

// True if v is inside the box or on its sides, when seen from above: ignores the height.
inline bool ContainsXZ(const Vector3& min, const Vector3& max, const Vector3& v) {
  return min.x <= v.x && v.x <= max.x && min.z <= v.z && v.z <= max.z;
}
inline bool ContainsXZ(const Bounds& bounds, const Vector3& v) { return ContainsXZ(bounds.Minimum, bounds.Maximum, v); }

// Returns the point on the segment from start to end that is closest to (point.x, point.y, 0).
Vector3 NearestPointOnFiniteLine(const Vector2& point, const Vector3& start, const Vector3& end);

inline bool IsPositiveInfinity(const Vector3& v) { return v == Vector3(std::numeric_limits<float>::infinity()); }

// Returns the distance at which a circle with this radius exactly fills this angle of view.
float Cathetus(float radius, float angleDegrees);
inline float Hypotenuse(float a, float b) { return std::hypot(a, b); }

}  // namespace plom
