// Calculates the user's current position from an older position, by adding the camera's movement since that time.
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

  // Adds the camera's movement since this time to the coordinate. Returns the coordinate unchanged if the camera's
  // position at this time is unknown. cameraPosition is the current result of TrackingWatch::PositionWithoutJumps().
  GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                       const Vector3& cameraPosition) const;
  // Adds the camera's movement since the fix to the position of the fix. Returns this position unchanged if the fix has
  // no time, or if the camera's position at that time is unknown.
  GeoCoordinate CalculateCoordinateNow(const GnssData& fix, UtcTime networkTime, const Vector3& cameraPosition) const;

 private:
  const std::shared_ptr<const ITimeMachine> _timeMachine;
  const Ref<const ISceneRootPose> _sceneRootPose;
};

}  // namespace plom
