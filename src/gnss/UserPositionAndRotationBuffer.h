// Stores the camera's poses of the last 15 seconds. Deletes them when tracking is interrupted.
#pragma once

#include <deque>
#include <utility>

#include "Component.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"
#include "SceneObject.h"
#include "TrackingWatch.h"

namespace plom {

using PoseSample = std::pair<UtcTime, PositionAndRotationValue>;  // network time, and the pose at this time

class IUserPositionAndRotationBuffer {
 public:
  virtual ~IUserPositionAndRotationBuffer() = default;
  virtual void StartBuffering() = 0;                            // takes ten samples a second
  virtual void StopBuffering() = 0;                             // buffering cannot be started again; the samples stay
  virtual const std::deque<PoseSample>& GetBuffer() const = 0;  // oldest first
  virtual PoseSample GetCurrentValue() const = 0;
};

// Samples the main camera. The scene must have the root object "DynamicObjects".
class UserPositionAndRotationBuffer : public IUserPositionAndRotationBuffer {
 public:
  explicit UserPositionAndRotationBuffer(INtpProvider* ntpProvider);
  ~UserPositionAndRotationBuffer() override { StopBuffering(); }

  void StartBuffering() override;
  void StopBuffering() override;
  const std::deque<PoseSample>& GetBuffer() const override { return _positionBuffer; }
  PoseSample GetCurrentValue() const override;

 private:
  void TakePoseSample();
  void AdjustSampleTimes();

  struct SamplingHost : Component {  // runs the timer that takes the samples
    void OnPause(bool) override { HasApplicationPaused = true; }
    bool HasApplicationPaused = false;
  };

  const Ref<INtpProvider> _ntpProvider;
  Ref<SceneObject> _mainCamera;
  Ref<SamplingHost> _host;
  std::deque<PoseSample> _positionBuffer;
  UtcTime _timeAtMonotonicZero{};  // network time at which the monotonic clock was 0
  const Ref<TrackingWatch> _trackingWatch;
  double _trackedSince = 0;  // monotonic seconds: start of the tracking period in which the samples were taken
};

}  // namespace plom
