// Augmented-reality tracking: where the phone is in its own frame, and what it has understood of the surroundings.
// The frame is left-handed, x right, y up, z forward at the start, metres; it has nothing to do with north.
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

// Both under the names by which support knows them.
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
  Pose Centre;                      // its +y is the plane's normal
  std::vector<glm::vec2> Boundary;  // x and z about the centre, clockwise from above
};

struct ArPointCloud {
  Guid Id;
  std::vector<glm::vec3> Points;
};

struct ArMeshChunk {
  Guid Id;
  std::vector<glm::vec3> Positions;
  std::vector<std::uint32_t> Indices;  // clockwise front faces
};

enum class ArHitKind { PlaneWithinBoundary, PlaneInfinite, FeaturePoint };

struct ArHit {
  ArHitKind Kind = ArHitKind::PlaneWithinBoundary;
  Guid TrackedId;
  Pose At;
  float DistanceMetres = 0;
};

class IArSession {
 public:
  virtual ~IArSession() = default;

  // Starting asks for the camera permission by itself.
  virtual void Start() = 0;
  virtual void Stop() = 0;
  // Forgets everything understood so far; the frame starts anew at the phone.
  virtual void Reset() = 0;
  virtual ArTrackingState State() const = 0;
  // None while it tracks, or was never started.
  virtual ArNotTrackingReason NotTrackingReason() const = 0;

  // Both belong to the picture that is shown, not to this moment: else all pipes run ahead of it as the user turns.
  virtual Pose CameraPose() const = 0;
  virtual glm::mat4 CameraProjection(float aspect, float nearMetres, float farMetres) const = 0;

  virtual void SetPlaneDetection(bool enabled) = 0;
  virtual bool IsMeshingSupported() const { return false; }  // it takes a depth sensor
  virtual void SetMeshing(bool enabled) = 0;
  virtual std::vector<ArPlane> Planes() const = 0;
  virtual std::vector<ArPointCloud> PointClouds() const = 0;
  virtual std::vector<ArMeshChunk> Meshes() const = 0;
  // Near to far. The direction need not be normalised. Rays begin anywhere, also metres beside the phone and above it.
  virtual std::vector<ArHit> CastRay(const glm::vec3& origin, const glm::vec3& direction) const = 0;

  Event<ArTrackingState> StateChanged;  // also when the reason alone has changed
  // After a call or a sleep the phone may go on as if nobody had moved: its frame lies elsewhere now, metres off and
  // turned by any angle. No phone tells that by itself, but an anchor does that was set before the pause and is tracked
  // no more. Not told of a start or a reset, whose caller knows.
  Event<> OriginChanged;
  Event<> PlanesChanged;
  Event<> MeshesChanged;
};

}  // namespace plom
