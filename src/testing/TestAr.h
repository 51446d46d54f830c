// Tracking whose pose and results are set by the test.
#pragma once

#include "ArSession.h"

namespace plom {

struct TestAr : IArSession {
  Pose Camera;
  std::vector<ArPlane> Found;
  std::vector<ArPointCloud> Clouds;
  std::vector<ArHit> Hits;  // results of every ray, nearest first
  bool IsPlaneDetectionEnabled = false;
  ArTrackingState TrackingState = ArTrackingState::SessionTracking;
  ArNotTrackingReason Reason = ArNotTrackingReason::None;

  void Start() override {}
  void Stop() override {}
  void Reset() override {}
  ArTrackingState State() const override { return TrackingState; }
  ArNotTrackingReason NotTrackingReason() const override { return Reason; }
  Pose CameraPose() const override { return Camera; }
  glm::mat4 CameraProjection(float, float, float) const override { return glm::mat4(1); }
  void SetPlaneDetection(bool enabled) override { IsPlaneDetectionEnabled = enabled; }
  void SetMeshing(bool) override {}
  std::vector<ArPlane> Planes() const override { return Found; }
  std::vector<ArPointCloud> PointClouds() const override { return Clouds; }
  std::vector<ArMeshChunk> Meshes() const override { return {}; }
  std::vector<ArHit> CastRay(const glm::vec3&, const glm::vec3&) const override { return Hits; }
};

}  // namespace plom
