// A place of a moment ago moved to now by the way that the camera has made since, as the scene is turned.
#pragma once

#include "GnssData.h"
#include "ISceneRootPose.h"
#include "ITimeMachine.h"
#include "Ref.h"

namespace plom {

class LatencyCompensation {
 public:
  // Each is an std::invalid_argument when missing.
  LatencyCompensation(std::shared_ptr<const ITimeMachine> timeMachine, const ISceneRootPose* scene);

  // Unchanged when the way since is not known. The camera's position is what TrackingWatch::PositionWithoutJumps tells.
  GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                       const Vector3& cameraPosition) const;
  // A fix without a time of its own stays where it is.
  GeoCoordinate CalculateCoordinateNow(const GnssData& fix, UtcTime networkTime, const Vector3& cameraPosition) const;

 private:
  const std::shared_ptr<const ITimeMachine> _timeMachine;
  const Ref<const ISceneRootPose> _scene;
};

}  // namespace plom
