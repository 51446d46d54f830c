#include "TimeMachine.h"

#include <cmath>

#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Interpolates along the smaller angle.
float LerpAngle(float from, float to, float ratio) {
  constexpr float FULL_TURN = 360;
  return from + std::remainder(to - from, FULL_TURN) * ratio;
}

PositionAndRotationValue Interpolate(const PoseSample& before, const PoseSample& after, UtcTime time) {
  const auto ratio =
      static_cast<float>(std::chrono::duration<double>(time - before.first) / (after.first - before.first));
  const auto& [position, rotation, heading] = before.second;
  const Vector3& to = after.second.Rotation;
  return {glm::mix(position, after.second.Position, ratio),
          {LerpAngle(rotation.x, to.x, ratio), LerpAngle(rotation.y, to.y, ratio), LerpAngle(rotation.z, to.z, ratio)},
          LerpAngle(heading, after.second.Heading, ratio)};
}

}  // namespace

TimeMachine::TimeMachine(std::shared_ptr<IUserPositionAndRotationBuffer> userPositionAndRotationBuffer)
    : _userPositionAndRotationBuffer(std::move(userPositionAndRotationBuffer)) {
  ThrowIfEmpty(_userPositionAndRotationBuffer, "userPositionAndRotationBuffer");
}

std::optional<PositionAndRotationValue> TimeMachine::GetPositionAndRotationAtTime(UtcTime time) const {
  const std::deque<PoseSample>& samples = _userPositionAndRotationBuffer->GetBuffer();
  if (samples.empty() || time < samples.front().first) return {};
  const auto after = std::find_if(samples.begin(), samples.end(), [&](const PoseSample& s) { return s.first > time; });
  if (after != samples.end()) return Interpolate(*std::prev(after), *after, time);

  const PoseSample now = _userPositionAndRotationBuffer->GetCurrentValue();
  if (time > now.first) return {};
  return time == now.first ? now.second : Interpolate(samples.back(), now, time);
}

}  // namespace plom
