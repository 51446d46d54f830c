#include "UserPositionAndRotationBuffer.h"

#include "Camera.h"
#include "Clock.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"

namespace plom {

UserPositionAndRotationBuffer::UserPositionAndRotationBuffer(INtpProvider* ntpProvider)
    : _ntpProvider(ntpProvider), _trackingWatch(&SingletonOf<TrackingWatch>()) {
  ThrowIfEmpty(ntpProvider, "ntpProvider");
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera.");
  _mainCamera = &camera->Object();
  _host = &AddToRoot(*SceneObject::Create("UserPositionAndRotationBufferHost")).Add<SamplingHost>();
}

void UserPositionAndRotationBuffer::StartBuffering() {
  constexpr double SECONDS_BETWEEN_SAMPLES = 0.1;
  if (!_host) return;
  _host->StartTimer("TakeSample", SECONDS_BETWEEN_SAMPLES, SECONDS_BETWEEN_SAMPLES, [this] { TakePoseSample(); });
}

void UserPositionAndRotationBuffer::StopBuffering() {
  if (!_host) return;
  _host->CancelAllTimers();
  Destroy(Ref<SceneObject>(&_host->Object()));
}

PoseSample UserPositionAndRotationBuffer::GetCurrentValue() const {
  return {_ntpProvider->GetNetworkTime(),
          {_trackingWatch->PositionWithoutJumps(), _mainCamera->Euler(), _mainCamera->Heading()}};
}

void UserPositionAndRotationBuffer::TakePoseSample() {
  constexpr std::size_t POSITION_BUFFER_SIZE = 150;
  const double trackedSince = _trackingWatch->TrackedSince();
  if (std::exchange(_trackedSince, trackedSince) != trackedSince || !_trackingWatch->IsTracking())
    _positionBuffer.clear();
  if (!_trackingWatch->IsTracking()) return;
  AdjustSampleTimes();
  _positionBuffer.push_back(GetCurrentValue());
  if (_positionBuffer.size() > POSITION_BUFFER_SIZE) _positionBuffer.pop_front();
}

// If the network time was corrected, corrects the times of the stored samples, too. After a pause, a correction means
// that the phone has slept or that its clock was set. Then deletes the samples, because their times are unknown.
void UserPositionAndRotationBuffer::AdjustSampleTimes() {
  constexpr auto MIN_CLOCK_CHANGE = std::chrono::milliseconds(20);
  const UtcTime timeAtMonotonicZero = AddSeconds(_ntpProvider->GetNetworkTime(), -CurrentClock().MonotonicSeconds());
  const auto networkTimeChange = timeAtMonotonicZero - std::exchange(_timeAtMonotonicZero, timeAtMonotonicZero);
  const bool hasApplicationPaused = std::exchange(_host->HasApplicationPaused, false);
  if (hasApplicationPaused && std::chrono::abs(networkTimeChange) > MIN_CLOCK_CHANGE) _positionBuffer.clear();
  for (PoseSample& sample : _positionBuffer) sample.first += networkTimeChange;
}

}  // namespace plom
