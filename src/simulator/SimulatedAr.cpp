/*
 * Imitates a phone's AR tracking by turning the true pose of a simulated walk into the pose that
 * tracking would report. Update() runs once per frame: it settles the tracking state, then either
 * adds the true movement and drift to _trackedPose or, while tracking is lost, makes only an
 * estimate. Planes, meshes and ray hits are placed relative to the last tracked pose, so they
 * share its drift and have no meaning before the first Update() that passes the permission check.
 * Events are raised from within these calls, after the fields they concern have changed.
 */
#include "SimulatedAr.h"

#include <glm/gtc/matrix_transform.hpp>

#include "Clock.h"

namespace plom {
namespace {

constexpr double SECONDS_TO_START_TRACKING = 1;
// Counts from the end of the previous delay, so the first planes appear 2.5 s after the first
// tracked frame.
constexpr double SECONDS_TO_DETECT_GROUND = 1.5;
constexpr float GROUND_RADIUS_GROWTH = 2;                         // metres per second
constexpr float MIN_GROUND_RADIUS = 1.5f, MAX_GROUND_RADIUS = 6;  // metres from the phone
constexpr float FIELD_OF_VIEW = 60;                               // degrees, along the longer side of the screen

// Reasons that are not listed, such as ExcessiveMotion, mean that a running session has lost
// tracking: Limited.
ArTrackingState TrackingStateFor(ArNotTrackingReason reason) {
  switch (reason) {
    case ArNotTrackingReason::None: return ArTrackingState::SessionTracking;
    case ArNotTrackingReason::Initializing: return ArTrackingState::SessionInitializing;
    case ArNotTrackingReason::Unsupported: return ArTrackingState::Unsupported;
    default: return ArTrackingState::Limited;
  }
}

}  // namespace

SimulatedAr::SimulatedAr(std::shared_ptr<SimulatedWalk> walk, std::shared_ptr<IPermissions> permissions,
                         const Scenario& scenario)
    : _walk(std::move(walk)),
      _permissions(std::move(permissions)),
      _detectedPlanes(scenario),
      _scannedGround(scenario) {
  if (const FileLine* driftLine = scenario.FindLastLine("ar-drift")) {
    _driftMetresPerMetre = static_cast<float>(driftLine->NumberArgument(0, "metres of drift for each metre"));
    _driftDegreesPerMetre = static_cast<float>(driftLine->NumberArgumentOr(1, 0, "degrees of drift for each metre"));
    _upwardDriftPerMetre =
        static_cast<float>(driftLine->NumberArgumentOr(2, 0, "metres of drift upwards for each metre"));
  }
}

void SimulatedAr::Start() {
  // A second call must not reach Reset(), which would discard the pose and the planes.
  if (_isSessionStarted) return;
  _isSessionStarted = true;
  // The answer is ignored because Update() checks the permission in each frame.
  if (!_permissions->IsGranted("CAMERA")) _permissions->Request("CAMERA", [](bool) {});
  Reset();
}

void SimulatedAr::Stop() {
  _isSessionStarted = false;
  SetState(ArTrackingState::None, ArNotTrackingReason::None);
}

void SimulatedAr::Reset() {
  // 0 means that tracking has not started. The next Update() with camera permission then takes the
  // phone's pose as the new origin.
  _trackingStartsAt = 0;
  _reportedPlaneIds.clear();
  _detectedPlanes.ClearGroundPatches();
  _trackedPose = {};
  if (_isSessionStarted) SetState(ArTrackingState::SessionInitializing, ArNotTrackingReason::Initializing);
}

// Makes tracking continue from the estimated position, or from where it was lost if there is no
// estimate. Moving _lastTrackedTruePose to the present drops the movement during the loss: after 2
// m walked in Frozen mode, the next frame adds nothing for them.
void SimulatedAr::FailRelocalisation() {
  _trackingLossReason = ArNotTrackingReason::None;
  if (_estimatedPose) _trackedPose.Position = _estimatedPose->Position;
  _lastTrackedTruePose = _walk->CurrentPose();
}

void SimulatedAr::ChangeOrigin() {
  // Must be read before FailRelocalisation() overwrites the pose.
  const float lastTrackedHeading = _lastTrackedTruePose.HeadingDegrees;
  FailRelocalisation();
  if (_trackingStartsAt == 0) return;  // tracking has not started yet
  // Keeps the frozen view direction. If the heading was 90° at the loss and is 130° now, the yaw
  // falls by 40°, which cancels the turn.
  if (LostPoseMode == LostPose::Frozen) _streetToArYaw += lastTrackedHeading - _lastTrackedTruePose.HeadingDegrees;
  _trackingStartsAt = CurrentClock().FrameStartedAt() + SECONDS_TO_START_TRACKING;
  _reportedPlaneIds.clear();
  _detectedPlanes.ClearGroundPatches();
  OriginChanged.Invoke();
}

void SimulatedAr::SetMeshingEnabled(bool enabled) {
  // Only switching from off to on discards the scanned ground. Enabling it again while it is on
  // keeps the mesh.
  if (enabled && !_isMeshingEnabled) _scannedGround.Clear();
  _isMeshingEnabled = enabled;
}

void SimulatedAr::SetState(ArTrackingState state, ArNotTrackingReason reason) {
  // A new reason counts as a change even if the state stays Limited.
  if (state == _state && reason == _notTrackingReason) return;
  _state = state;
  _notTrackingReason = reason;
  StateChanged.Invoke(state);
}

void SimulatedAr::Update() {
  if (!_isSessionStarted || !_permissions->IsGranted("CAMERA")) return;
  const double now = CurrentClock().FrameStartedAt();
  const TruePose truePose = _walk->CurrentPose();
  if (_vehicleFloorHeight)
    _detectedPlanes.SetVehicleFloor(Vector3(truePose.Position.x, *_vehicleFloorHeight, truePose.Position.z));
  // Without movement in the first frame, the pose starts at the origin. The negative heading makes
  // the phone's direction the forward direction: a heading of 90° gives a yaw of -90°, together
  // 0°.
  if (_trackingStartsAt == 0) {
    _lastTrackedTruePose = truePose;
    _streetToArYaw = -truePose.HeadingDegrees;
    _trackingStartsAt = now + SECONDS_TO_START_TRACKING;
  }
  const bool isTrackingLost = _trackingLossReason != ArNotTrackingReason::None;
  // A loss takes precedence over initializing. While initializing, the pose below is already
  // tracked.
  const ArNotTrackingReason notTrackingReason =
      !isTrackingLost && now < _trackingStartsAt ? ArNotTrackingReason::Initializing : _trackingLossReason;
  SetState(TrackingStateFor(notTrackingReason), notTrackingReason);
  // _lastTrackedTruePose stays at the place of the loss. When tracking recovers, the next frame
  // therefore adds the whole movement since then at once.
  if (isTrackingLost) return UpdateEstimatedPose(truePose);
  _estimatedPose.reset();
  // Adds the movement since the last tracked frame to the pose, and tracking's drift. Tracking's origin and forward
  // direction are those of the phone when tracking started, but its up direction is vertical.
  const Vector3 trueMovement =
      _walk->WithHeightAboveOrigin(truePose.Position) - _walk->WithHeightAboveOrigin(_lastTrackedTruePose.Position);
  // Drift grows with distance, not time, so turning on the spot causes none. With 0.02 m per
  // metre, 10 m of walking shift the pose by 0.2 m along tracking's x axis, whatever the heading.
  const float movedMetres = glm::length(trueMovement);
  _lastTrackedTruePose = truePose;
  _streetToArYaw += _driftDegreesPerMetre * movedMetres;
  const Quaternion streetToArRotation = FromEuler({0, _streetToArYaw, 0});
  _trackedPose.Position +=
      streetToArRotation * trueMovement + Vector3(_driftMetresPerMetre, _upwardDriftPerMetre, 0) * movedMetres;
  _trackedPose.Rotation = streetToArRotation * truePose.Rotation();
  _detectedPlanes.DetectGroundPatchesFrom(truePose);
  std::vector<Guid> planeIds;
  // Needs the pose updated above, as Planes() is computed from it. Only the ids are compared, so a
  // plane that merely moves or grows raises no event.
  for (const ArPlane& plane : Planes()) planeIds.push_back(plane.Id);
  if (planeIds != _reportedPlaneIds) {
    _reportedPlaneIds = std::move(planeIds);
    PlanesChanged.Invoke();
  }
  if (_isMeshingEnabled && _state == ArTrackingState::SessionTracking &&
      _scannedGround.ScanGroundFrom(truePose.Position))
    MeshesChanged.Invoke();
}

// Computes the estimate afresh from the place of the loss in each frame, leaving _trackedPose
// untouched for recovery. Frozen mode makes no estimate, and RotationOnly keeps the position.
void SimulatedAr::UpdateEstimatedPose(const TruePose& truePose) {
  constexpr float MAX_ESTIMATED_METRES = 3, OVERESTIMATE_RATIO = 1.2f;
  if (LostPoseMode == LostPose::Frozen) return;
  const Quaternion streetToArRotation = FromEuler({0, _streetToArYaw, 0});
  _estimatedPose = {_trackedPose.Position, streetToArRotation * truePose.Rotation()};
  if (LostPoseMode == LostPose::RotationOnly) return;
  const Vector3 movementSinceLoss =
      _walk->WithHeightAboveOrigin(truePose.Position) - _walk->WithHeightAboveOrigin(_lastTrackedTruePose.Position);
  const float metresSinceLoss = glm::length(movementSinceLoss);
  // Exaggerates the movement by 1.2 and stops it at 3.6 m: 2 m walked become 2.4 m, and 5 m become
  // 5 × 1.2 × 3/5 = 3.6 m.
  if (metresSinceLoss > 0)
    _estimatedPose->Position += streetToArRotation * movementSinceLoss *
                                (OVERESTIMATE_RATIO * std::min(1.0f, MAX_ESTIMATED_METRES / metresSinceLoss));
}

glm::mat4 SimulatedAr::CameraProjection(float aspect, float nearMetres, float farMetres) const {
  const float longSideTangent = std::tan(glm::radians(FIELD_OF_VIEW) / 2);
  // The field of view belongs to the longer side, but glm wants the vertical angle. In portrait
  // they are the same. In landscape with aspect 2, the tangent 0.577 is halved, giving about 32°.
  const float verticalTangent = aspect < 1 ? longSideTangent : longSideTangent / aspect;
  return glm::perspectiveLH_NO(2 * std::atan(verticalTangent), aspect, nearMetres, farMetres);
}

// Returns the height of the ground below the phone. The ground drifts up and down with the phone's pose: tracking
// always measures the distance between them correctly.
float SimulatedAr::GroundHeight() const { return _trackedPose.Position.y - _lastTrackedTruePose.Position.y; }

std::vector<ArPlane> SimulatedAr::Planes() const {
  const double secondsSinceGroundDetection =
      CurrentClock().FrameStartedAt() - _trackingStartsAt - SECONDS_TO_DETECT_GROUND;
  if (!_isPlaneDetectionEnabled || _trackingStartsAt == 0 || secondsSinceGroundDetection < 0) return {};
  // The radius is 3.5 m one second after detection and reaches its limit after 2.25 s.
  const float groundRadius = std::min(
      MIN_GROUND_RADIUS + GROUND_RADIUS_GROWTH * static_cast<float>(secondsSinceGroundDetection), MAX_GROUND_RADIUS);
  std::vector<ArPlane> planes =
      _detectedPlanes.GroundPatchesNear(_lastTrackedTruePose.Position, groundRadius, _walk->Ground());
  std::ranges::move(_detectedPlanes.ObjectPlanesNear(_lastTrackedTruePose.Position), std::back_inserter(planes));
  // Undoing the true rotation and applying the tracked one leaves the turn from street to tracking
  // directions. Both poses are from the same frame, so planes stay in place during a loss.
  const Quaternion streetToArRotation = _trackedPose.Rotation * glm::inverse(_lastTrackedTruePose.Rotation());
  const Vector3 truePhonePosition = _walk->WithHeightAboveOrigin(_lastTrackedTruePose.Position);
  for (ArPlane& plane : planes) {
    plane.Centre.Position =
        _trackedPose.Position +
        streetToArRotation * (_walk->WithHeightAboveOrigin(plane.Centre.Position) - truePhonePosition);
    plane.Centre.Rotation = streetToArRotation * plane.Centre.Rotation;
  }
  return planes;
}

std::vector<ArPointCloud> SimulatedAr::PointClouds() const {
  if (_state != ArTrackingState::SessionTracking) return {};
  ArPointCloud pointCloud{_pointCloudId, {}};
  constexpr int POINTS_PER_SIDE = 10;
  // A grid of 10 × 10 points on the ground, from 3 m before to 3.3 m beyond the phone on both
  // axes. Point 25 is in column 5 and row 2, at x + 0.5 and z - 1.6.
  for (int i = 0; i < POINTS_PER_SIDE * POINTS_PER_SIDE; ++i)
    pointCloud.Points.emplace_back(_trackedPose.Position.x + i % POINTS_PER_SIDE * 0.7f - 3, GroundHeight(),
                                   _trackedPose.Position.z + i / POINTS_PER_SIDE * 0.7f - 3);
  return {pointCloud};
}

std::vector<ArMeshChunk> SimulatedAr::Meshes() const {
  ArMeshChunk mesh = _isMeshingEnabled ? _scannedGround.Mesh() : ArMeshChunk();
  // Also covers disabled meshing, for which the chunk above is empty.
  if (mesh.Positions.empty()) return {};
  const Quaternion streetToArRotation = _trackedPose.Rotation * glm::inverse(_lastTrackedTruePose.Rotation());
  for (glm::vec3& position : mesh.Positions)
    position = _trackedPose.Position + streetToArRotation * (position - _lastTrackedTruePose.Position);
  return {std::move(mesh)};
}

// Hits only detected planes, and only inside their boundaries, so there are none until Planes()
// returns some. The direction may have any length except zero, since it is normalized.
std::vector<ArHit> SimulatedAr::CastRay(const glm::vec3& origin, const glm::vec3& direction) const {
  std::vector<ArHit> hits;
  for (const ArPlane& plane : Planes())
    if (const auto hit = CastRayAtPlane(plane, origin, glm::normalize(direction)))
      if (hit->Kind == ArHitKind::PlaneWithinBoundary) hits.push_back(*hit);
  std::ranges::sort(hits, {}, &ArHit::DistanceMetres);
  _detectedPlanes.RemoveHiddenHits(hits);
  return hits;
}

}  // namespace plom
