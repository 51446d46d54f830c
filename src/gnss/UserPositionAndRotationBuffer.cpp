#include "UserPositionAndRotationBuffer.h"

#include "Camera.h"
#include "Clock.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "ThrowIfEmpty.h"

namespace plom {

UserPositionAndRotationBuffer::UserPositionAndRotationBuffer(INtpProvider* ntpProvider)
    : _ntpProvider(ntpProvider), _tracking(&SingletonOf<TrackingWatch>()) {
  ThrowIfEmpty(ntpProvider, "ntpProvider");
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera whose way could be kept.");
  _mainCamera = &camera->Object();
  _host = &AddToRoot(*SceneObject::Create("UserPositionAndRotationBufferHost")).Add<SamplingHost>();
}

void UserPositionAndRotationBuffer::StartBuffering() {
  constexpr double SECONDS_BETWEEN_SAMPLES = 0.1;
  if (!_host) return;
  _host->StartTimer("TakeSample", SECONDS_BETWEEN_SAMPLES, SECONDS_BETWEEN_SAMPLES, [this] { TakeSample(); });
}

void UserPositionAndRotationBuffer::StopBuffering() {
  if (!_host) return;
  _host->CancelAllTimers();
  Destroy(Ref<SceneObject>(&_host->Object()));
}

PoseSample UserPositionAndRotationBuffer::GetCurrentValue() const {
  return {_ntpProvider->GetNetworkTime(),
          {_tracking->PositionWithoutJumps(), _mainCamera->Euler(), _mainCamera->Heading()}};
}

void UserPositionAndRotationBuffer::TakeSample() {
  constexpr std::size_t POSITION_BUFFER_SIZE = 150;
  const double since = _tracking->TrackedSince();
  if (std::exchange(_trackingSince, since) != since || !_tracking->IsWorking()) _positionBuffer.clear();
  if (!_tracking->IsWorking()) return;
  FollowNetworkTime();
  _positionBuffer.push_back(GetCurrentValue());
  if (_positionBuffer.size() > POSITION_BUFFER_SIZE) _positionBuffer.pop_front();
}

// Once more is known of network time, the samples so far were taken at other times, too. In a pause, the phone may have
// slept or its clock been set: nobody can tell when they were taken.
void UserPositionAndRotationBuffer::FollowNetworkTime() {
  constexpr auto SMALLEST_SETTING = std::chrono::milliseconds(20);
  const UtcTime start = AddSeconds(_ntpProvider->GetNetworkTime(), -CurrentClock().MonotonicSeconds());
  const auto change = start - std::exchange(_start, start);
  const bool hasPaused = std::exchange(_host->HasPaused, false);
  if (hasPaused && std::chrono::abs(change) > SMALLEST_SETTING) _positionBuffer.clear();
  for (PoseSample& sample : _positionBuffer) sample.first += change;
}

}  // namespace plom
