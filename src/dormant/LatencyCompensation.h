// Corrects a position from a moment ago by the movement of the camera since then. Uses the current rotation of the
// scene.
#pragma once

#include "GnssData.h"
#include "ISceneRootPose.h"
#include "ITimeMachine.h"
#include "Ref.h"

namespace plom {

class LatencyCompensation {
 public:
  // Throws std::invalid_argument if an argument is null.
  LatencyCompensation(std::shared_ptr<const ITimeMachine> timeMachine, const ISceneRootPose* scene);

  // Returns the coordinate unchanged if the camera's position at that time is unknown. cameraPosition must come from
  // TrackingWatch::PositionWithoutJumps().
  GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                       const Vector3& cameraPosition) const;
  // Like the function above, for a fix. If the fix has no time, its position is returned unchanged.
  GeoCoordinate CalculateCoordinateNow(const GnssData& fix, UtcTime networkTime, const Vector3& cameraPosition) const;

 private:
  const std::shared_ptr<const ITimeMachine> _timeMachine;
  const Ref<const ISceneRootPose> _sceneRootPose;
};

}  // namespace plom
