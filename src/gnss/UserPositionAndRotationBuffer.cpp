#include "UserPositionAndRotationBuffer.h"

#include "Camera.h"
#include "Clock.h"
#include "ExpectGiven.h"
#include "SceneExtensions.h"

namespace plom {
namespace {

class TimerHost : public Component {};

}  // namespace

UserPositionAndRotationBuffer::UserPositionAndRotationBuffer(INtpProvider* ntpProvider) : _ntpProvider(ntpProvider) {
  ExpectGiven(ntpProvider, "ntpProvider");
  const Camera* camera = Camera::Main();
  if (!camera) throw std::logic_error("The scene has no main camera whose way could be kept.");
  _mainCamera = &camera->Object();
  _host = &AddToRoot(*SceneObject::Create("UserPositionAndRotationBufferHost")).Add<TimerHost>();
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

// Once more is known of how far the phone's clock is off, the samples so far were taken at other times, too.
void UserPositionAndRotationBuffer::FollowNetworkTime() {
  const UtcTime phoneTime = CurrentClock().UtcNow();
  const auto shift = _ntpProvider->ToNetworkTime(phoneTime) - phoneTime;
  const auto change = shift - std::exchange(_shift, shift);
  if (change.count() == 0) return;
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
