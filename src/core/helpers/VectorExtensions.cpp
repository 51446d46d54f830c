#include "VectorExtensions.h"

namespace plom {

Vector3 NearestPointOnFiniteLine(const Vector2& point, const Vector3& start, const Vector3& end) {
  const float length = glm::distance(start, end);
  if (length == 0) return start;
  const Vector3 direction = (end - start) / length;
  return start + direction * std::clamp(glm::dot(Vector3(point, 0) - start, direction), 0.0f, length);
}

float Cathetus(float radius, float angleDegrees) { return radius * std::tan(glm::radians(90 - angleDegrees / 2)); }

}  // namespace plom
