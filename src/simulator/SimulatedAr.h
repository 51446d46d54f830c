// Simulated tracking. Like a real phone, it has a frame of reference of its own, drifts slowly, and needs some time to
// detect the ground and other surfaces near the phone.
#pragma once

#include <memory>

#include "ArSession.h"
#include "DetectedPlanes.h"
#include "ScannedGround.h"
#include "SimulatedWalk.h"
#include "System.h"

namespace plom {

// How the phone changes its pose while tracking is lost: not at all (Held), by its gyroscope only (Turned), or also by
// an estimate of the position for some metres (Guessed).
enum class LostPose { Held, Turned, Guessed };

class SimulatedAr : public IArSession {
 public:
  SimulatedAr(std::shared_ptr<SimulatedWalk> walk, std::shared_ptr<IPermissions> permissions, const Scenario& scenario);

  void Start() override;
  void Stop() override;
  void Reset() override;
  ArTrackingState State() const override { return _state; }
  ArNotTrackingReason NotTrackingReason() const override { return _notTrackingReason; }
  Pose CameraPose() const override { return _estimatedPose.value_or(_pose); }
  glm::mat4 CameraProjection(float aspect, float nearMetres, float farMetres) const override;
  void SetPlaneDetection(bool enabled) override { _findsPlanes = enabled; }
  bool IsMeshingSupported() const override { return true; }
  void SetMeshing(bool enabled) override;
  std::vector<ArPlane> Planes() const override;
  std::vector<ArPointCloud> PointClouds() const override;
  std::vector<ArMeshChunk> Meshes() const override;
  std::vector<ArHit> CastRay(const glm::vec3& origin, const glm::vec3& direction) const override;

  // Call it once per frame.
  void Update();
  // Loses tracking for this reason. With None, tracking works again, and the pose is right as if it had never stopped.
  void Lose(ArNotTrackingReason reason) { _lossReason = reason; }
  LostPose LostPoseMode = LostPose::Held;
  // Simulates the end of a phone call or of sleep: tracking continues from its last pose, as if the phone had rested.
  void ChangeOrigin();
  // Tracking corrects its map: the phone's position jumps by this vector.
  void Jump(const Vector3& jump) { _pose.Position += jump; }
  // Tracking works again, but does not recognise its surroundings. It continues from the pose that the phone estimated.
  void FailRelocalisation();
  // The user stands on the floor of a vehicle, at this height above the ground. The vehicle moves with the user. After
  // LeaveVehicle() it stays where it is, until RemoveVehicle().
  void StandOnVehicle(float metres) { _vehicleFloorHeight = metres; }
  void LeaveVehicle() { _vehicleFloorHeight.reset(); }
  void RemoveVehicle() { _detectedPlanes.SetVehicleFloor(std::nullopt); }

 private:
  void SetState(ArTrackingState state, ArNotTrackingReason reason);
  void EstimatePose(const TruePose& truePose);
  float GroundHeight() const;  // in tracking's frame of reference

  std::shared_ptr<SimulatedWalk> _walk;
  std::shared_ptr<IPermissions> _permissions;
  mutable DetectedPlanes _detectedPlanes;  // mutable, because it stores the ground that was detected
  ScannedGround _scannedGround;
  float _driftMetres = 0, _driftDegrees = 0, _driftUpMetres = 0;  // for each metre walked
  ArTrackingState _state = ArTrackingState::None;
  ArNotTrackingReason _notTrackingReason = ArNotTrackingReason::None, _lossReason = ArNotTrackingReason::None;
  bool _isSessionStarted = false, _findsPlanes = true, _makesMeshes = false;
  TruePose _lastTrackedPose;
  float _frameYaw = 0;  // rotation of the frame of reference, in degrees
  double _trackingSince = 0;
  std::optional<float> _vehicleFloorHeight;
  std::vector<Guid> _reportedPlanes;
  Pose _pose;
  std::optional<Pose> _estimatedPose;
  Guid _pointCloudId = Guid::New();
};

}  // namespace plom
