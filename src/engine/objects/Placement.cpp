#include "Placement.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace plom {
namespace {

constexpr float PI = std::numbers::pi_v<float>;
constexpr float TOLERANCE = 1e-5f;

float ToPositiveDegrees(float radians) {
  const float degrees = std::fmod(radians * 180 / PI + 360, 360.0f);
  return degrees >= 360 - TOLERANCE ? 0 : degrees;
}

// Returns a weight: 1 up to the start angle, 0 from the end angle on, and a smooth transition between the two angles.
float SmoothStepDown(float degrees, float start, float end) { return 1 - glm::smoothstep(start, end, degrees); }

}  // namespace

Quaternion FromEuler(const Vector3& degrees) {
  const Vector3 halfAngles = degrees * (PI / 360);
  const Quaternion x(std::cos(halfAngles.x), std::sin(halfAngles.x), 0, 0);
  const Quaternion y(std::cos(halfAngles.y), 0, std::sin(halfAngles.y), 0);
  const Quaternion z(std::cos(halfAngles.z), 0, 0, std::sin(halfAngles.z));
  return y * x * z;
}

Vector3 ToEuler(const Quaternion& rotation) {
  const glm::mat3 m = glm::mat3_cast(glm::normalize(rotation));  // m[column][row]
  const float cosX = std::hypot(m[2][0], m[2][2]);
  const float x = std::atan2(-m[2][1], cosX);
  if (cosX < TOLERANCE)  // forward points up or down: yaw and roll cannot be separated, so the roll is 0
    return {ToPositiveDegrees(x), ToPositiveDegrees(std::atan2(-m[0][2], m[0][0])), 0};
  // Computes the roll from the yaw. Near the vertical, both are inexact, but together they still give the right
  // rotation.
  const float y = std::atan2(m[2][0], m[2][2]);
  const float z =
      std::atan2(std::sin(y) * m[1][2] - std::cos(y) * m[1][0], std::cos(y) * m[0][0] - std::sin(y) * m[0][2]);
  return {ToPositiveDegrees(x), ToPositiveDegrees(y), ToPositiveDegrees(z)};
}

float HeadingOf(const Quaternion& rotation) {
  // The tilt is the angle between the camera's direction and the horizon, above 90 if the phone is upside down. The
  // slope is the angle between the phone's right edge and the ground. Both are in degrees.
  // - Tilt up to 45, or slope from 30 on: the camera defines the heading.
  // - Tilt from 70 on, and slope up to 15: the phone's right edge defines the heading.
  // - Otherwise: a weighted mean of both headings.
  constexpr float CAMERA_HEADING_MAX_TILT = 45, EDGE_HEADING_MIN_TILT = 70;
  constexpr float EDGE_HEADING_MAX_SLOPE = 15, CAMERA_HEADING_MIN_SLOPE = 30;
  const Vector3 cameraDirection = rotation * FORWARD, phoneRight = rotation * RIGHT, phoneUp = rotation * UP;
  const float cameraTilt = std::abs(std::atan2(cameraDirection.y, phoneUp.y)) * 180 / PI;
  const float edgeSlope = std::abs(std::asin(std::clamp(phoneRight.y, -1.0f, 1.0f))) * 180 / PI;
  const float cameraHeading = std::atan2(cameraDirection.x, cameraDirection.z),
              edgeHeading = std::atan2(-phoneRight.z, phoneRight.x);
  // The phone is upside down, and its camera points less than 45 degrees up or down: the camera defines the heading.
  if (cameraTilt > 180 - CAMERA_HEADING_MAX_TILT) return ToPositiveDegrees(cameraHeading);
  const float edgeHeadingWeight = (1 - SmoothStepDown(cameraTilt, CAMERA_HEADING_MAX_TILT, EDGE_HEADING_MIN_TILT)) *
                                  SmoothStepDown(edgeSlope, EDGE_HEADING_MAX_SLOPE, CAMERA_HEADING_MIN_SLOPE);
  return ToPositiveDegrees(cameraHeading + edgeHeadingWeight * std::remainder(edgeHeading - cameraHeading, 2 * PI));
}

Quaternion LookRotation(const Vector3& forward, const Vector3& up) {
  const float forwardLength = glm::length(forward);
  if (forwardLength < TOLERANCE) return {1, 0, 0, 0};
  const Vector3 z = forward / forwardLength;
  Vector3 x = glm::cross(up, z);
  if (glm::length(x) < TOLERANCE) x = glm::cross(std::abs(z.y) > 0.5f ? FORWARD * (z.y > 0 ? -1.0f : 1.0f) : UP, z);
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
  return glm::dot(difference, difference) < TOLERANCE * TOLERANCE;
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
  const Vector3 halfSize = Size() / 2.0f;
  const Vector3 transformedHalfSize = glm::abs(Vector3(matrix[0])) * halfSize.x +
                                      glm::abs(Vector3(matrix[1])) * halfSize.y +
                                      glm::abs(Vector3(matrix[2])) * halfSize.z;
  return {centre - transformedHalfSize, centre + transformedHalfSize};
}

}  // namespace plom
