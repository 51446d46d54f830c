#include "Placement.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace plom {
namespace {

constexpr float PI = std::numbers::pi_v<float>;
constexpr float NEARLY = 1e-5f;

float InTurn(float radians) {
  const float degrees = std::fmod(radians * 180 / PI + 360, 360.0f);
  return degrees >= 360 - NEARLY ? 0 : degrees;
}

// 1 up to the first angle, 0 from the second on.
float Share(float degrees, float all, float none) { return 1 - glm::smoothstep(all, none, degrees); }

}  // namespace

Quaternion FromEuler(const Vector3& degrees) {
  const Vector3 half = degrees * (PI / 360);
  const Quaternion x(std::cos(half.x), std::sin(half.x), 0, 0);
  const Quaternion y(std::cos(half.y), 0, std::sin(half.y), 0);
  const Quaternion z(std::cos(half.z), 0, 0, std::sin(half.z));
  return y * x * z;
}

Vector3 ToEuler(const Quaternion& rotation) {
  const glm::mat3 m = glm::mat3_cast(glm::normalize(rotation));  // m[column][row]
  const float cosX = std::hypot(m[2][0], m[2][2]);
  const float x = std::atan2(-m[2][1], cosX);
  if (cosX < NEARLY)  // straight up or down: all turning about the vertical counts as yaw
    return {InTurn(x), InTurn(std::atan2(-m[0][2], m[0][0])), 0};
  // The roll is what the yaw leaves, so that the three together stay exact close to the vertical.
  const float y = std::atan2(m[2][0], m[2][2]);
  const float z =
      std::atan2(std::sin(y) * m[1][2] - std::cos(y) * m[1][0], std::cos(y) * m[0][0] - std::sin(y) * m[0][2]);
  return {InTurn(x), InTurn(y), InTurn(z)};
}

float HeadingOf(const Quaternion& rotation) {
  constexpr float AXIS_ALONE = 45, EDGE_ALONE = 70;  // degrees of tilt
  constexpr float EDGE_LEVEL = 15, EDGE_STEEP = 30;  // degrees against the ground
  const Vector3 axis = rotation * FORWARD, right = rotation * RIGHT, up = rotation * UP;
  const float tilt = std::abs(std::atan2(axis.y, up.y)) * 180 / PI;
  const float slope = std::abs(std::asin(std::clamp(right.y, -1.0f, 1.0f))) * 180 / PI;
  const float byAxis = std::atan2(axis.x, axis.z), byEdge = std::atan2(-right.z, right.x);
  // Tilted by more than this, it is held upside down, and its camera looks ahead again.
  if (tilt > 180 - AXIS_ALONE) return InTurn(byAxis);
  const float edge = (1 - Share(tilt, AXIS_ALONE, EDGE_ALONE)) * Share(slope, EDGE_LEVEL, EDGE_STEEP);
  return InTurn(byAxis + edge * std::remainder(byEdge - byAxis, 2 * PI));
}

Quaternion LookRotation(const Vector3& forward, const Vector3& up) {
  const float length = glm::length(forward);
  if (length < NEARLY) return {1, 0, 0, 0};
  const Vector3 z = forward / length;
  Vector3 x = glm::cross(up, z);
  if (glm::length(x) < NEARLY) x = glm::cross(std::abs(z.y) > 0.5f ? FORWARD * (z.y > 0 ? -1.0f : 1.0f) : UP, z);
  x = glm::normalize(x);
  return glm::quat_cast(glm::mat3(x, glm::cross(z, x), z));
}

Quaternion AngleAxis(float degrees, const Vector3& axis) {
  return glm::angleAxis(degrees * PI / 180, glm::normalize(axis));
}

float AngleBetween(const Vector3& from, const Vector3& to) {
  return std::atan2(glm::length(glm::cross(from, to)), glm::dot(from, to)) * 180 / PI;
}

float SignedAngle(const Vector3& from, const Vector3& to, const Vector3& axis) {
  return AngleBetween(from, to) * (glm::dot(axis, glm::cross(from, to)) < 0 ? -1 : 1);
}

bool NearlyEqual(const Vector3& a, const Vector3& b) {
  const Vector3 difference = a - b;
  return glm::dot(difference, difference) < NEARLY * NEARLY;
}

bool Bounds::Contains(const Vector3& point) const {
  return glm::all(glm::greaterThanEqual(point, Minimum)) && glm::all(glm::lessThanEqual(point, Maximum));
}

bool Bounds::Intersects(const Bounds& other) const {
  return glm::all(glm::lessThanEqual(Minimum, other.Maximum)) &&
         glm::all(glm::greaterThanEqual(Maximum, other.Minimum));
}

Bounds Bounds::Transformed(const Matrix4& matrix) const {
  const Vector3 centre = Vector3(matrix * Vector4(Centre(), 1));
  const Vector3 half = Size() / 2.0f;
  const Vector3 reach = glm::abs(Vector3(matrix[0])) * half.x + glm::abs(Vector3(matrix[1])) * half.y +
                        glm::abs(Vector3(matrix[2])) * half.z;
  return {centre - reach, centre + reach};
}

}  // namespace plom
