#include "UserPositionAndRotationBuffer.h"

#include "Camera.h"
#include "Clock.h"
#include "ExpectGiven.h"
#include "SceneExtensions.h"

namespace plom {

UserPositionAndRotationBuffer::UserPositionAndRotationBuffer(INtpProvider* ntpProvider) : _ntpProvider(ntpProvider) {
  ExpectGiven(ntpProvider, "ntpProvider");
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera whose way could be kept.");
  _mainCamera = &camera->Object();
  _host = &AddToRoot(*SceneObject::Create("UserPositionAndRotationBufferHost")).Add<SamplingHost>();
}

void UserPositionAndRotationBuffer::StartBuffering() {
  constexpr double SECONDS_BETWEEN_SAMPLES = 0.1;
  if (_host)
    _host->StartTimer("TakeSample", SECONDS_BETWEEN_SAMPLES, SECONDS_BETWEEN_SAMPLES, [this] { TakeSample(); });
}

void UserPositionAndRotationBuffer::StopBuffering() {
  if (!_host) return;
  _host->CancelAllTimers();
  Destroy(Ref<SceneObject>(&_host->Object()));
}

PoseSample UserPositionAndRotationBuffer::GetCurrentValue() const {
  return {_ntpProvider->GetNetworkTime(), {_mainCamera->Position(), _mainCamera->Euler(), _mainCamera->Heading()}};
}

void UserPositionAndRotationBuffer::TakeSample() {
  constexpr std::size_t POSITION_BUFFER_SIZE = 150;
  FollowNetworkTime();
  FollowSession();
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
  if (hasPaused && std::chrono::abs(change) > SMALLEST_SETTING) Forget();
  for (PoseSample& sample : _positionBuffer) sample.first += change;
}

// The samples tell the way that tracking has seen. Where its session is moved as a whole, as while it is lost, nobody
// has walked.
void UserPositionAndRotationBuffer::FollowSession() {
  const SceneObject* session = _mainCamera->Parent();
  const Vector3 place = session ? session->Position() : Vector3(0);
  const Vector3 change = place - std::exchange(_session, place);
  if (change == Vector3(0)) return;
  for (PoseSample& sample : _positionBuffer) sample.second.Position += change;
}

}  // namespace plom
