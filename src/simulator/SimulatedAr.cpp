#include "SimulatedAr.h"

#include <glm/gtc/matrix_transform.hpp>

#include "Clock.h"

namespace plom {
namespace {

constexpr double SECONDS_TO_TRACK = 1;
constexpr double SECONDS_TO_GROUND = 1.5;
constexpr float GROUND_GROWTH = 2;                              // metres per second
constexpr float MIN_GROUND_REACH = 1.5f, MAX_GROUND_REACH = 6;  // metres to each side
constexpr float FIELD_OF_VIEW = 60;                             // degrees, along the longer side of the screen

ArTrackingState StateFor(ArNotTrackingReason reason) {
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
  if (const FileLine* drift = scenario.Line("ar-drift")) {
    _driftMetres = static_cast<float>(drift->Number(0, "metres of drift for each metre"));
    _driftDegrees = static_cast<float>(drift->NumberOr(1, 0, "degrees of drift for each metre"));
    _driftUpMetres = static_cast<float>(drift->NumberOr(2, 0, "metres of drift upwards for each metre"));
  }
}

void SimulatedAr::Start() {
  if (_isSessionStarted) return;
  _isSessionStarted = true;
  if (!_permissions->IsGranted("CAMERA")) _permissions->Request("CAMERA", [](bool) {});
  Reset();
}

void SimulatedAr::Stop() {
  _isSessionStarted = false;
  SetState(ArTrackingState::None, ArNotTrackingReason::None);
}

void SimulatedAr::Reset() {
  _trackingSince = 0;
  _reportedPlanes.clear();
  _detectedPlanes.ClearGround();
  _pose = {};
  if (_isSessionStarted) SetState(ArTrackingState::SessionInitializing, ArNotTrackingReason::Initializing);
}

void SimulatedAr::FailRelocalisation() {
  _lossReason = ArNotTrackingReason::None;
  if (_estimatedPose) _pose.Position = _estimatedPose->Position;
  _lastTrackedPose = _walk->Now();
}

void SimulatedAr::ChangeOrigin() {
  const float heading = _lastTrackedPose.HeadingDegrees;
  FailRelocalisation();
  if (_trackingSince == 0) return;  // tracking has not started yet
  if (LostPoseMode == LostPose::Held) _frameYaw += heading - _lastTrackedPose.HeadingDegrees;
  _trackingSince = CurrentClock().FrameSeconds() + SECONDS_TO_TRACK;
  _reportedPlanes.clear();
  _detectedPlanes.ClearGround();
  OriginChanged.Invoke();
}

void SimulatedAr::SetMeshing(bool enabled) {
  if (enabled && !_makesMeshes) _scannedGround.Clear();
  _makesMeshes = enabled;
}

void SimulatedAr::SetState(ArTrackingState state, ArNotTrackingReason reason) {
  if (state == _state && reason == _notTrackingReason) return;
  _state = state;
  _notTrackingReason = reason;
  StateChanged.Invoke(state);
}

void SimulatedAr::Update() {
  if (!_isSessionStarted || !_permissions->IsGranted("CAMERA")) return;
  const double now = CurrentClock().FrameSeconds();
  const TruePose truePose = _walk->Now();
  if (_vehicleFloorHeight)
    _detectedPlanes.SetVehicleFloor(Vector3(truePose.Position.x, *_vehicleFloorHeight, truePose.Position.z));
  if (_trackingSince == 0) {
    _lastTrackedPose = truePose;
    _frameYaw = -truePose.HeadingDegrees;
    _trackingSince = now + SECONDS_TO_TRACK;
  }
  const bool isLost = _lossReason != ArNotTrackingReason::None;
  const ArNotTrackingReason reason = !isLost && now < _trackingSince ? ArNotTrackingReason::Initializing : _lossReason;
  SetState(StateFor(reason), reason);
  if (isLost) return EstimatePose(truePose);
  _estimatedPose.reset();
  // Adds this step and its drift to the pose. The frame of reference starts at the phone: level, with its heading.
  const Vector3 step =
      _walk->WithHeightAboveOrigin(truePose.Position) - _walk->WithHeightAboveOrigin(_lastTrackedPose.Position);
  const float metres = glm::length(step);
  _lastTrackedPose = truePose;
  _frameYaw += _driftDegrees * metres;
  const Quaternion toFrame = FromEuler({0, _frameYaw, 0});
  _pose.Position += toFrame * step + Vector3(_driftMetres, _driftUpMetres, 0) * metres;
  _pose.Rotation = toFrame * truePose.Rotation();
  _detectedPlanes.ScanFrom(truePose);
  std::vector<Guid> planeIds;
  for (const ArPlane& plane : Planes()) planeIds.push_back(plane.Id);
  if (planeIds != _reportedPlanes) {
    _reportedPlanes = std::move(planeIds);
    PlanesChanged.Invoke();
  }
  if (_makesMeshes && _state == ArTrackingState::SessionTracking && _scannedGround.ScanFrom(truePose.Position))
    MeshesChanged.Invoke();
}

void SimulatedAr::EstimatePose(const TruePose& truePose) {
  constexpr float MAX_DISTANCE = 3, OVERESTIMATE = 1.2f;  // metres until the estimate stops; estimated / true distance
  if (LostPoseMode == LostPose::Held) return;
  const Quaternion toFrame = FromEuler({0, _frameYaw, 0});
  _estimatedPose = {_pose.Position, toFrame * truePose.Rotation()};
  if (LostPoseMode == LostPose::Turned) return;
  const Vector3 step =
      _walk->WithHeightAboveOrigin(truePose.Position) - _walk->WithHeightAboveOrigin(_lastTrackedPose.Position);
  const float metres = glm::length(step);
  if (metres > 0) _estimatedPose->Position += toFrame * step * (OVERESTIMATE * std::min(1.0f, MAX_DISTANCE / metres));
}

glm::mat4 SimulatedAr::CameraProjection(float aspect, float nearMetres, float farMetres) const {
  const float longSide = std::tan(glm::radians(FIELD_OF_VIEW) / 2);
  const float vertical = aspect < 1 ? longSide : longSide / aspect;
  return glm::perspectiveLH_NO(2 * std::atan(vertical), aspect, nearMetres, farMetres);
}

// Returns the height of the ground below the phone. It never drifts, as tracking always detects the ground again.
float SimulatedAr::GroundHeight() const { return _pose.Position.y - _lastTrackedPose.Position.y; }

std::vector<ArPlane> SimulatedAr::Planes() const {
  const double secondsSinceDetection = CurrentClock().FrameSeconds() - _trackingSince - SECONDS_TO_GROUND;
  if (!_findsPlanes || _trackingSince == 0 || secondsSinceDetection < 0) return {};
  const float reach =
      std::min(MIN_GROUND_REACH + GROUND_GROWTH * static_cast<float>(secondsSinceDetection), MAX_GROUND_REACH);
  std::vector<ArPlane> planes = _detectedPlanes.GroundNear(_lastTrackedPose.Position, reach, _walk->Ground());
  std::ranges::move(_detectedPlanes.Near(_lastTrackedPose.Position), std::back_inserter(planes));
  const Quaternion toFrame = _pose.Rotation * glm::inverse(_lastTrackedPose.Rotation());
  const Vector3 phone = _walk->WithHeightAboveOrigin(_lastTrackedPose.Position);
  for (ArPlane& plane : planes) {
    plane.Centre.Position = _pose.Position + toFrame * (_walk->WithHeightAboveOrigin(plane.Centre.Position) - phone);
    plane.Centre.Rotation = toFrame * plane.Centre.Rotation;
  }
  return planes;
}

std::vector<ArPointCloud> SimulatedAr::PointClouds() const {
  if (_state != ArTrackingState::SessionTracking) return {};
  ArPointCloud cloud{_pointCloudId, {}};
  constexpr int POINTS_PER_SIDE = 10;
  for (int i = 0; i < POINTS_PER_SIDE * POINTS_PER_SIDE; ++i)
    cloud.Points.emplace_back(_pose.Position.x + i % POINTS_PER_SIDE * 0.7f - 3, GroundHeight(),
                              _pose.Position.z + i / POINTS_PER_SIDE * 0.7f - 3);
  return {cloud};
}

std::vector<ArMeshChunk> SimulatedAr::Meshes() const {
  ArMeshChunk mesh = _makesMeshes ? _scannedGround.Mesh() : ArMeshChunk();
  if (mesh.Positions.empty()) return {};
  const Quaternion toFrame = _pose.Rotation * glm::inverse(_lastTrackedPose.Rotation());
  for (glm::vec3& position : mesh.Positions)
    position = _pose.Position + toFrame * (position - _lastTrackedPose.Position);
  return {std::move(mesh)};
}

std::vector<ArHit> SimulatedAr::CastRay(const glm::vec3& origin, const glm::vec3& direction) const {
  std::vector<ArHit> hits;
  for (const ArPlane& plane : Planes())
    if (const auto hit = CastRayAt(plane, origin, glm::normalize(direction)))
      if (hit->Kind == ArHitKind::PlaneWithinBoundary) hits.push_back(*hit);
  std::ranges::sort(hits, {}, &ArHit::DistanceMetres);
  _detectedPlanes.RemoveHiddenHits(hits);
  return hits;
}

}  // namespace plom
