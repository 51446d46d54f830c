// Where the camera has been in the last fifteen seconds.
#pragma once

#include <deque>
#include <utility>

#include "Component.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"
#include "SceneObject.h"
#include "TrackingWatch.h"

namespace plom {

using PoseSample = std::pair<UtcTime, PositionAndRotationValue>;  // network time

class IUserPositionAndRotationBuffer {
 public:
  virtual ~IUserPositionAndRotationBuffer() = default;
  virtual void StartBuffering() = 0;                            // ten samples a second
  virtual void StopBuffering() = 0;                             // for good; the samples stay
  virtual const std::deque<PoseSample>& GetBuffer() const = 0;  // oldest first
  virtual PoseSample GetCurrentValue() const = 0;
};

// Samples the main camera; it needs the scene's root "DynamicObjects".
class UserPositionAndRotationBuffer : public IUserPositionAndRotationBuffer {
 public:
  explicit UserPositionAndRotationBuffer(INtpProvider* ntpProvider);
  ~UserPositionAndRotationBuffer() override { StopBuffering(); }

  void StartBuffering() override;
  void StopBuffering() override;
  const std::deque<PoseSample>& GetBuffer() const override { return _positionBuffer; }
  PoseSample GetCurrentValue() const override;

 private:
  void TakeSample();
  void FollowNetworkTime();

  struct SamplingHost : Component {  // runs the timer
    void OnPause(bool) override { HasPaused = true; }
    bool HasPaused = false;
  };

  const Ref<INtpProvider> _ntpProvider;
  Ref<SceneObject> _mainCamera;
  Ref<SamplingHost> _host;
  std::deque<PoseSample> _positionBuffer;
  UtcTime _start{};  // of the count of seconds, in network time
  const Ref<TrackingWatch> _tracking;
  double _trackingSince = 0;  // what came before was another way
};

}  // namespace plom
