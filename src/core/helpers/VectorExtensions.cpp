/*
 * Finds the nearest point of a segment by projecting onto it, and computes a viewing distance with
 * a tangent.
 */
#include "VectorExtensions.h"

namespace plom {

Vector3 NearestPointOnFiniteLine(const Vector2& point, const Vector3& start, const Vector3& end) {
  const float segmentLength = glm::distance(start, end);
  // Avoids a division by 0 below.
  if (segmentLength == 0) return start;
  const Vector3 direction = (end - start) / segmentLength;
  return start + direction * std::clamp(glm::dot(Vector3(point, 0) - start, direction), 0.0f, segmentLength);
}

// A radius of 1 and an angle of 90 degrees give tan(45°), a distance of 1.
float Cathetus(float radius, float angleDegrees) { return radius * std::tan(glm::radians(90 - angleDegrees / 2)); }

}  // namespace plom
