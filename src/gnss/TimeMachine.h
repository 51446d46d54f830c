// Brings places forward to now by the way the camera has made since.
#pragma once

#include <memory>

#include "ILog.h"
#include "ISceneRootPose.h"
#include "ITimeMachine.h"
#include "Ref.h"
#include "UserPositionAndRotationBuffer.h"

namespace plom {

class TimeMachine : public ITimeMachine {
 public:
  TimeMachine(std::shared_ptr<IUserPositionAndRotationBuffer> userPositionAndRotationBuffer,
              ISceneRootPose* placemarksManager);

  GeoCoordinate CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                       const Vector3& cameraPosition) const override;
  std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override;

 private:
  const std::shared_ptr<IUserPositionAndRotationBuffer> _userPositionAndRotationBuffer;
  const Ref<ISceneRootPose> _placemarksManager;
  const LogPtr _log;
};

}  // namespace plom
