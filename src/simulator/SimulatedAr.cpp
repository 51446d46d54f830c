#include "SimulatedAr.h"

#include <glm/gtc/matrix_transform.hpp>

#include "Clock.h"

namespace plom {
namespace {

constexpr double SECONDS_TO_TRACK = 1;
constexpr double SECONDS_TO_GROUND = 1.5;
constexpr float GROUND_GROWTH = 2;                           // metres a second
constexpr float SMALLEST_GROUND = 1.5f, LARGEST_GROUND = 6;  // metres to each side
constexpr float FIELD_OF_VIEW = 60;                          // degrees, along the longer side of the screen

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
    : _walk(std::move(walk)), _permissions(std::move(permissions)), _surfaces(scenario), _scanned(scenario) {
  if (const FileLine* drift = scenario.Line("ar-drift")) {
    _driftMetres = static_cast<float>(drift->Number(0, "metres of drift for each metre"));
    _driftDegrees = static_cast<float>(drift->NumberOr(1, 0, "degrees of drift for each metre"));
    _driftUp = static_cast<float>(drift->NumberOr(2, 0, "metres of drift upwards for each metre"));
  }
}

void SimulatedAr::Start() {
  if (_isStarted) return;
  _isStarted = true;
  if (!_permissions->IsGranted("CAMERA")) _permissions->Request("CAMERA", [](bool) {});
  Reset();
}

void SimulatedAr::Stop() {
  _isStarted = false;
  SetState(ArTrackingState::None, ArNotTrackingReason::None);
}

void SimulatedAr::Reset() {
  _trackingSince = 0;
  _reportedPlanes.clear();
  _surfaces.ForgetGround();
  _pose = {};
  if (_isStarted) SetState(ArTrackingState::SessionInitializing, ArNotTrackingReason::Initializing);
}

void SimulatedAr::FailRelocalisation() {
  _lost = ArNotTrackingReason::None;
  if (_lostPose) _pose.Position = _lostPose->Position;
  _last = _walk->Now();
}

void SimulatedAr::ChangeOrigin() {
  const float heading = _last.HeadingDegrees;
  FailRelocalisation();
  if (_trackingSince == 0) return;  // it has yet to begin
  if (LostPoseMode == LostPose::Held) _yaw += heading - _last.HeadingDegrees;
  _trackingSince = CurrentClock().FrameSeconds() + SECONDS_TO_TRACK;
  _reportedPlanes.clear();
  _surfaces.ForgetGround();
  OriginChanged.Invoke();
}

void SimulatedAr::SetMeshing(bool enabled) {
  if (enabled && !_makesMeshes) _scanned.Forget();
  _makesMeshes = enabled;
}

void SimulatedAr::SetState(ArTrackingState state, ArNotTrackingReason reason) {
  if (state == _state && reason == _reason) return;
  _state = state;
  _reason = reason;
  StateChanged.Invoke(state);
}

void SimulatedAr::Update() {
  if (!_isStarted || !_permissions->IsGranted("CAMERA")) return;
  const double now = CurrentClock().FrameSeconds();
  const TruePose truth = _walk->Now();
  if (_bedHeight) _surfaces.SetVehicleFloor(Vector3(truth.Position.x, *_bedHeight, truth.Position.z));
  if (_trackingSince == 0) {
    _last = truth;
    _yaw = -truth.HeadingDegrees;
    _trackingSince = now + SECONDS_TO_TRACK;
  }
  const bool isLost = _lost != ArNotTrackingReason::None;
  const ArNotTrackingReason reason = !isLost && now < _trackingSince ? ArNotTrackingReason::Initializing : _lost;
  SetState(StateFor(reason), reason);
  if (isLost) return GuessPose(truth);
  _lostPose.reset();
  // The frame starts at the phone, turned as it was held then, but level. Each step adds its own errors.
  const Vector3 step = _walk->WithHeightAboveOrigin(truth.Position) - _walk->WithHeightAboveOrigin(_last.Position);
  const float metres = glm::length(step);
  _last = truth;
  _yaw += _driftDegrees * metres;
  const Quaternion toFrame = FromEuler({0, _yaw, 0});
  _pose.Position += toFrame * step + Vector3(_driftMetres, _driftUp, 0) * metres;
  _pose.Rotation = toFrame * truth.Rotation();
  _surfaces.ScanFrom(truth);
  std::vector<Guid> found;
  for (const ArPlane& plane : Planes()) found.push_back(plane.Id);
  if (found != _reportedPlanes) {
    _reportedPlanes = std::move(found);
    PlanesChanged.Invoke();
  }
  if (_makesMeshes && _state == ArTrackingState::SessionTracking && _scanned.ScanFrom(truth.Position))
    MeshesChanged.Invoke();
}

void SimulatedAr::GuessPose(const TruePose& truth) {
  constexpr float FARTHEST = 3, TOO_MUCH = 1.2f;  // metres; steps seem longer than they are
  if (LostPoseMode == LostPose::Held) return;
  const Quaternion toFrame = FromEuler({0, _yaw, 0});
  _lostPose = {_pose.Position, toFrame * truth.Rotation()};
  if (LostPoseMode == LostPose::Turned) return;
  const Vector3 way = _walk->WithHeightAboveOrigin(truth.Position) - _walk->WithHeightAboveOrigin(_last.Position);
  const float metres = glm::length(way);
  if (metres > 0) _lostPose->Position += toFrame * way * (TOO_MUCH * std::min(1.0f, FARTHEST / metres));
}

glm::mat4 SimulatedAr::CameraProjection(float aspect, float nearMetres, float farMetres) const {
  const float longSide = std::tan(glm::radians(FIELD_OF_VIEW) / 2);
  const float vertical = aspect < 1 ? longSide : longSide / aspect;
  return glm::perspectiveLH_NO(2 * std::atan(vertical), aspect, nearMetres, farMetres);
}

// The ground is found anew on the way, so that it lies as far below the phone as in truth.
float SimulatedAr::GroundHeight() const { return _pose.Position.y - _last.Position.y; }

std::vector<ArPlane> SimulatedAr::Planes() const {
  const double found = CurrentClock().FrameSeconds() - _trackingSince - SECONDS_TO_GROUND;
  if (!_findsPlanes || _trackingSince == 0 || found < 0) return {};
  const float reach = std::min(SMALLEST_GROUND + GROUND_GROWTH * static_cast<float>(found), LARGEST_GROUND);
  std::vector<ArPlane> planes = _surfaces.GroundNear(_last.Position, reach, _walk->Ground());
  std::ranges::move(_surfaces.Near(_last.Position), std::back_inserter(planes));
  const Quaternion toFrame = _pose.Rotation * glm::inverse(_last.Rotation());
  const Vector3 phone = _walk->WithHeightAboveOrigin(_last.Position);
  for (ArPlane& plane : planes) {
    plane.Centre.Position = _pose.Position + toFrame * (_walk->WithHeightAboveOrigin(plane.Centre.Position) - phone);
    plane.Centre.Rotation = toFrame * plane.Centre.Rotation;
  }
  return planes;
}

std::vector<ArPointCloud> SimulatedAr::PointClouds() const {
  if (_state != ArTrackingState::SessionTracking) return {};
  ArPointCloud cloud{_ground, {}};
  constexpr int SIDE = 10;
  for (int i = 0; i < SIDE * SIDE; ++i)
    cloud.Points.emplace_back(_pose.Position.x + i % SIDE * 0.7f - 3, GroundHeight(),
                              _pose.Position.z + i / SIDE * 0.7f - 3);
  return {cloud};
}

std::vector<ArMeshChunk> SimulatedAr::Meshes() const {
  ArMeshChunk scanned = _makesMeshes ? _scanned.Mesh() : ArMeshChunk();
  if (scanned.Positions.empty()) return {};
  const Quaternion toFrame = _pose.Rotation * glm::inverse(_last.Rotation());
  for (glm::vec3& place : scanned.Positions) place = _pose.Position + toFrame * (place - _last.Position);
  return {std::move(scanned)};
}

std::vector<ArHit> SimulatedAr::CastRay(const glm::vec3& origin, const glm::vec3& direction) const {
  std::vector<ArHit> hits;
  for (const ArPlane& plane : Planes())
    if (const auto hit = CastRayAt(plane, origin, glm::normalize(direction)))
      if (hit->Kind == ArHitKind::PlaneWithinBoundary) hits.push_back(*hit);
  std::ranges::sort(hits, {}, &ArHit::DistanceMetres);
  _surfaces.RemoveHiddenHits(hits);
  return hits;
}

}  // namespace plom
