#include "TimeMachine.h"

#include <cmath>

#include "ThrowIfEmpty.h"

namespace plom {
namespace {

// Interpolates between two angles in degrees, along the smaller turn. The result may be outside of [0, 360).
float LerpAngle(float from, float to, float ratio) {
  constexpr float FULL_TURN = 360;
  return from + std::remainder(to - from, FULL_TURN) * ratio;
}

PositionAndRotationValue Interpolate(const PoseSample& before, const PoseSample& after, UtcTime time) {
  const auto ratioBetweenSamples =
      static_cast<float>(std::chrono::duration<double>(time - before.first) / (after.first - before.first));
  const auto& [position, rotation, heading] = before.second;
  const Vector3& nextRotation = after.second.Rotation;
  return {glm::mix(position, after.second.Position, ratioBetweenSamples),
          {LerpAngle(rotation.x, nextRotation.x, ratioBetweenSamples),
           LerpAngle(rotation.y, nextRotation.y, ratioBetweenSamples),
           LerpAngle(rotation.z, nextRotation.z, ratioBetweenSamples)},
          LerpAngle(heading, after.second.Heading, ratioBetweenSamples)};
}

}  // namespace

TimeMachine::TimeMachine(std::shared_ptr<IUserPositionAndRotationBuffer> userPositionAndRotationBuffer)
    : _userPositionAndRotationBuffer(std::move(userPositionAndRotationBuffer)) {
  ThrowIfEmpty(_userPositionAndRotationBuffer, "userPositionAndRotationBuffer");
}

std::optional<PositionAndRotationValue> TimeMachine::GetPositionAndRotationAtTime(UtcTime time) const {
  const std::deque<PoseSample>& samples = _userPositionAndRotationBuffer->GetBuffer();
  if (samples.empty() || time < samples.front().first) return {};
  const auto nextSample =
      std::find_if(samples.begin(), samples.end(), [&](const PoseSample& s) { return s.first > time; });
  if (nextSample != samples.end()) return Interpolate(*std::prev(nextSample), *nextSample, time);

  const PoseSample currentSample = _userPositionAndRotationBuffer->GetCurrentValue();
  if (time > currentSample.first) return {};
  return time == currentSample.first ? currentSample.second : Interpolate(samples.back(), currentSample, time);
}

}  // namespace plom
