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

// How the phone's reported pose changes while tracking is lost: not at all (Frozen), by the gyroscope only
// (RotationOnly), or also by an estimate of the position for some metres (Estimated).
enum class LostPose { Frozen, RotationOnly, Estimated };

class SimulatedAr : public IArSession {
 public:
  SimulatedAr(std::shared_ptr<SimulatedWalk> walk, std::shared_ptr<IPermissions> permissions, const Scenario& scenario);

  void Start() override;
  void Stop() override;
  void Reset() override;
  ArTrackingState State() const override { return _state; }
  ArNotTrackingReason NotTrackingReason() const override { return _notTrackingReason; }
  Pose CameraPose() const override { return _estimatedPose.value_or(_trackedPose); }
  glm::mat4 CameraProjection(float aspect, float nearMetres, float farMetres) const override;
  void SetPlaneDetectionEnabled(bool enabled) override { _isPlaneDetectionEnabled = enabled; }
  bool IsMeshingSupported() const override { return true; }
  void SetMeshingEnabled(bool enabled) override;
  std::vector<ArPlane> Planes() const override;
  std::vector<ArPointCloud> PointClouds() const override;
  std::vector<ArMeshChunk> Meshes() const override;
  std::vector<ArHit> CastRay(const glm::vec3& origin, const glm::vec3& direction) const override;

  // Call it once per frame.
  void Update();
  // Loses tracking for this reason. With None, tracking works again, and reports the same pose as without an
  // interruption.
  void SetTrackingLoss(ArNotTrackingReason reason) { _trackingLossReason = reason; }
  LostPose LostPoseMode = LostPose::Frozen;
  // Simulates the end of a phone call or of sleep: tracking starts again, but has missed how the phone moved meanwhile.
  // The reported position and heading continue from their last values, so the origin is at another place.
  void ChangeOrigin();
  // Tracking corrects its map: the phone's position jumps by this vector.
  void JumpPositionBy(const Vector3& jump) { _trackedPose.Position += jump; }
  // Tracking works again, but does not recognise its surroundings. The position continues from its last reported value.
  void FailRelocalisation();
  // The user stands on the floor of a vehicle, at this height above the ground. The vehicle moves with the user. After
  // LeaveVehicle() it stays where it is, until RemoveVehicle().
  void StandOnVehicle(float metres) { _vehicleFloorHeight = metres; }
  void LeaveVehicle() { _vehicleFloorHeight.reset(); }
  void RemoveVehicle() { _detectedPlanes.SetVehicleFloor(std::nullopt); }

 private:
  void SetState(ArTrackingState state, ArNotTrackingReason reason);
  void UpdateEstimatedPose(const TruePose& truePose);
  float GroundHeight() const;  // in tracking's frame of reference

  std::shared_ptr<SimulatedWalk> _walk;
  std::shared_ptr<IPermissions> _permissions;
  mutable DetectedPlanes _detectedPlanes;  // mutable, because Planes() adds the detected ground
  ScannedGround _scannedGround;
  float _driftMetresPerMetre = 0, _driftDegreesPerMetre = 0, _upwardDriftPerMetre = 0;  // for each metre walked
  ArTrackingState _state = ArTrackingState::None;
  ArNotTrackingReason _notTrackingReason = ArNotTrackingReason::None, _trackingLossReason = ArNotTrackingReason::None;
  bool _isSessionStarted = false, _isPlaneDetectionEnabled = true, _isMeshingEnabled = false;
  TruePose _lastTrackedTruePose;
  float _streetToArYaw = 0;      // degrees. Converts directions in the street to tracking's frame of reference
  double _trackingStartsAt = 0;  // monotonic seconds. 0 until Update() starts the tracking
  std::optional<float> _vehicleFloorHeight;
  std::vector<Guid> _reportedPlaneIds;
  Pose _trackedPose;
  std::optional<Pose> _estimatedPose;
  Guid _pointCloudId = Guid::New();
};

}  // namespace plom
