// Tracking whose pose and results are set by the test.
#pragma once

#include "ArSession.h"

namespace plom {

struct TestAr : IArSession {
  Pose Camera;
  std::vector<ArPlane> FoundPlanes;
  std::vector<ArPointCloud> FoundPointClouds;
  std::vector<ArHit> RayHits;  // results of every ray, nearest first
  bool IsPlaneDetectionEnabled = false;
  ArTrackingState TrackingState = ArTrackingState::SessionTracking;
  ArNotTrackingReason TrackingLossReason = ArNotTrackingReason::None;

  void Start() override {}
  void Stop() override {}
  void Reset() override {}
  ArTrackingState State() const override { return TrackingState; }
  ArNotTrackingReason NotTrackingReason() const override { return TrackingLossReason; }
  Pose CameraPose() const override { return Camera; }
  glm::mat4 CameraProjection(float, float, float) const override { return glm::mat4(1); }
  void SetPlaneDetectionEnabled(bool enabled) override { IsPlaneDetectionEnabled = enabled; }
  void SetMeshingEnabled(bool) override {}
  std::vector<ArPlane> Planes() const override { return FoundPlanes; }
  std::vector<ArPointCloud> PointClouds() const override { return FoundPointClouds; }
  std::vector<ArMeshChunk> Meshes() const override { return {}; }
  std::vector<ArHit> CastRay(const glm::vec3&, const glm::vec3&) const override { return RayHits; }
};

}  // namespace plom
