// Finds where rays hit the planes that the phone's tracking has found, and draws the tracking's cloud of points. Add it
// to the origin of the tracking session.
#pragma once

#include "Component.h"
#include "IArPlaneDetector.h"
#include "Renderer.h"

namespace plom {

class IArSession;

class SpatialIntersectionDetector : public Component, public ISpatialIntersectionDetector {
 public:
  explicit SpatialIntersectionDetector(std::shared_ptr<const IArSession> session) : _arSession(std::move(session)) {}

  std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const override;
  void StopIntersectionVisualization() override;
  void StartIntersectionVisualization() override;

  void OnEveryFrame() override;

 private:
  std::shared_ptr<const IArSession> _arSession;
  Ref<MeshRenderer> _pointCloud;  // null while it is hidden
};

}  // namespace plom
