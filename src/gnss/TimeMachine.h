// Returns the camera's pose at an earlier time. Interpolates between two stored samples.
#pragma once

#include <memory>

#include "ITimeMachine.h"
#include "UserPositionAndRotationBuffer.h"

namespace plom {

class TimeMachine : public ITimeMachine {
 public:
  explicit TimeMachine(std::shared_ptr<IUserPositionAndRotationBuffer> userPositionAndRotationBuffer);

  std::optional<PositionAndRotationValue> GetPositionAndRotationAtTime(UtcTime time) const override;

 private:
  const std::shared_ptr<IUserPositionAndRotationBuffer> _userPositionAndRotationBuffer;
};

}  // namespace plom
