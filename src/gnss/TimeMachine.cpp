#include "TimeMachine.h"

#include <cmath>

#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// The shorter way round.
float LerpAngle(float from, float to, float share) {
  constexpr float FULL_TURN = 360;
  return from + std::remainder(to - from, FULL_TURN) * share;
}

PositionAndRotationValue Between(const PoseSample& before, const PoseSample& after, UtcTime time) {
  const auto share =
      static_cast<float>(std::chrono::duration<double>(time - before.first) / (after.first - before.first));
  const auto& [position, rotation, heading] = before.second;
  const Vector3& to = after.second.Rotation;
  return {glm::mix(position, after.second.Position, share),
          {LerpAngle(rotation.x, to.x, share), LerpAngle(rotation.y, to.y, share), LerpAngle(rotation.z, to.z, share)},
          LerpAngle(heading, after.second.Heading, share)};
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
  if (after != samples.end()) return Between(*std::prev(after), *after, time);

  const PoseSample now = _userPositionAndRotationBuffer->GetCurrentValue();
  if (time > now.first) return {};
  return time == now.first ? now.second : Between(samples.back(), now, time);
}

}  // namespace plom
