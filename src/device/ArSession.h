// Augmented-reality tracking: reports the phone's pose, and the planes, points and meshes found around it. The frame of
// reference is left-handed, in metres: x is right, y is up, and z is forward at the start. It is not aligned with
// north.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <glm/glm.hpp>
#include <glm/gtc/quaternion.hpp>

#include "Describe.h"
#include "Event.h"
#include "Guid.h"

namespace plom {

// Do not rename the values of these two enums: customer support knows them from log files.
enum class ArTrackingState { None, Unsupported, SessionInitializing, Limited, SessionTracking };
PLOM_DESCRIBE_ENUM(ArTrackingState, None, Unsupported, SessionInitializing, Limited, SessionTracking)

enum class ArNotTrackingReason {
  None,
  Initializing,
  Relocalizing,
  InsufficientLight,
  InsufficientFeatures,
  ExcessiveMotion,
  Unsupported
};
PLOM_DESCRIBE_ENUM(ArNotTrackingReason, None, Initializing, Relocalizing, InsufficientLight, InsufficientFeatures,
                   ExcessiveMotion, Unsupported)

struct Pose {
  glm::vec3 Position{0};
  glm::quat Rotation{1, 0, 0, 0};
};

enum class ArPlaneAlignment { HorizontalUp, HorizontalDown, Vertical };

struct ArPlane {
  Guid Id;
  ArPlaneAlignment Alignment = ArPlaneAlignment::HorizontalUp;
  Pose Centre;                      // the pose's y axis is the plane's normal
  std::vector<glm::vec2> Boundary;  // x and z relative to the centre, clockwise when seen from above
};

struct ArPointCloud {
  Guid Id;
  std::vector<glm::vec3> Points;
};

struct ArMeshChunk {
  Guid Id;
  std::vector<glm::vec3> Positions;
  std::vector<std::uint32_t> Indices;  // three for each triangle, clockwise when seen from the front
};

enum class ArHitKind { PlaneWithinBoundary, PlaneInfinite, FeaturePoint };

struct ArHit {
  ArHitKind Kind = ArHitKind::PlaneWithinBoundary;
  Guid TrackableId;  // of the plane or point cloud that was hit
  Pose HitPose;
  float DistanceMetres = 0;
};

class IArSession {
 public:
  virtual ~IArSession() = default;

  // Starts tracking. Also requests the camera permission.
  virtual void Start() = 0;
  virtual void Stop() = 0;
  // Deletes all detected planes, points and meshes. Moves the origin of the frame of reference to the phone.
  virtual void Reset() = 0;
  virtual ArTrackingState State() const = 0;
  // ArNotTrackingReason::None while tracking works, and while it is stopped.
  virtual ArNotTrackingReason NotTrackingReason() const = 0;

  // The camera's pose and projection at the moment when the visible image was taken, which is slightly in the past.
  // With the current pose, the drawn pipes would not fit the image while the user turns.
  virtual Pose CameraPose() const = 0;
  virtual glm::mat4 CameraProjection(float aspect, float nearMetres, float farMetres) const = 0;

  virtual void SetPlaneDetectionEnabled(bool enabled) = 0;
  virtual bool IsMeshingSupported() const { return false; }  // needs a depth sensor
  virtual void SetMeshingEnabled(bool enabled) = 0;
  virtual std::vector<ArPlane> Planes() const = 0;
  virtual std::vector<ArPointCloud> PointClouds() const = 0;
  virtual std::vector<ArMeshChunk> Meshes() const = 0;
  // Returns the hits of the ray, starting with the nearest one. The direction need not be normalised. The ray may start
  // anywhere, for example some metres beside or above the phone.
  virtual std::vector<ArHit> CastRay(const glm::vec3& origin, const glm::vec3& direction) const = 0;

  Event<ArTrackingState> StateChanged;  // also raised if only NotTrackingReason() has changed
  // Raised if tracking continues after a break as if the phone had not moved, for example after a phone call or sleep.
  // The new frame of reference may be metres away from the old one, and rotated by any angle.
  // Not raised for Start() and Reset().
  //
  // To implement this event, set an anchor before the application pauses, and check later if the anchor is still
  // tracked: no phone reports the change by itself.
  Event<> OriginChanged;
  Event<> PlanesChanged;
  Event<> MeshesChanged;
};

}  // namespace plom
