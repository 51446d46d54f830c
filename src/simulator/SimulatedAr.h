// Tracking as a phone does it: in a frame of its own, drifting a little, finding the ground after a while, and what
// stands near the phone.
#pragma once

#include <memory>

#include "ArSession.h"
#include "DetectedPlanes.h"
#include "ScannedGround.h"
#include "SimulatedWalk.h"
#include "System.h"

namespace plom {

// What a phone makes of its pose while tracking is lost: it holds it, goes on turning by its gyroscope, or also guesses
// its way for some metres.
enum class LostPose { Held, Turned, Guessed };

class SimulatedAr : public IArSession {
 public:
  SimulatedAr(std::shared_ptr<SimulatedWalk> walk, std::shared_ptr<IPermissions> permissions, const Scenario& scenario);

  void Start() override;
  void Stop() override;
  void Reset() override;
  ArTrackingState State() const override { return _state; }
  ArNotTrackingReason NotTrackingReason() const override { return _reason; }
  Pose CameraPose() const override { return _lostPose.value_or(_pose); }
  glm::mat4 CameraProjection(float aspect, float nearMetres, float farMetres) const override;
  void SetPlaneDetection(bool enabled) override { _findsPlanes = enabled; }
  bool IsMeshingSupported() const override { return true; }
  void SetMeshing(bool enabled) override;
  std::vector<ArPlane> Planes() const override;
  std::vector<ArPointCloud> PointClouds() const override;
  std::vector<ArMeshChunk> Meshes() const override;
  std::vector<ArHit> CastRay(const glm::vec3& origin, const glm::vec3& direction) const override;

  // Once a frame, from the true walk.
  void Update();
  // With None it finds itself again, where it truly is.
  void Lose(ArNotTrackingReason reason) { _lost = reason; }
  LostPose LostPoseMode = LostPose::Held;
  // As after a call or a sleep: it goes on as if nobody had moved since it was lost, or since its guess ended.
  void ChangeOrigin();
  // It sets its map right: from one frame to the next the phone is elsewhere in it, by so many metres.
  void Jump(const Vector3& way) { _pose.Position += way; }
  // It is back, and recognises nothing: the phone is where it has guessed to be.
  void FailRelocalisation();
  // The user stands on a lorry's bed or in a cab, so many metres above the ground, and it goes along with him. Then it
  // stays where he gets off, until it drives away.
  void StandOnVehicle(float metres) { _bedHeight = metres; }
  void LeaveVehicle() { _bedHeight.reset(); }
  void RemoveVehicle() { _surfaces.SetVehicleFloor(std::nullopt); }

 private:
  void SetState(ArTrackingState state, ArNotTrackingReason reason);
  void GuessPose(const TruePose& truth);
  float GroundHeight() const;  // in the session's frame

  std::shared_ptr<SimulatedWalk> _walk;
  std::shared_ptr<IPermissions> _permissions;
  mutable DetectedPlanes _surfaces;  // remembers what it has found
  ScannedGround _scanned;
  float _driftMetres = 0, _driftDegrees = 0, _driftUp = 0;  // for each metre walked
  ArTrackingState _state = ArTrackingState::None;
  ArNotTrackingReason _reason = ArNotTrackingReason::None, _lost = ArNotTrackingReason::None;
  bool _isStarted = false, _findsPlanes = true, _makesMeshes = false;
  TruePose _last;
  float _yaw = 0;  // of the frame, as tracking has it; degrees
  double _trackingSince = 0;
  std::optional<float> _bedHeight;
  std::vector<Guid> _reportedPlanes;
  Pose _pose;
  std::optional<Pose> _lostPose;
  Guid _ground = Guid::New();
};

}  // namespace plom
