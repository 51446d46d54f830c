#include "TimeMachine.h"

#include <cmath>

#include "ExpectGiven.h"
#include "GpsUtils.h"
#include "LogManager.h"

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

TimeMachine::TimeMachine(std::shared_ptr<IUserPositionAndRotationBuffer> userPositionAndRotationBuffer,
                         ISceneRootPose* placemarksManager)
    : _userPositionAndRotationBuffer(std::move(userPositionAndRotationBuffer)),
      _placemarksManager(placemarksManager),
      _log(LogManager::GetLogger<TimeMachine>()) {
  ExpectGiven(_userPositionAndRotationBuffer, "userPositionAndRotationBuffer");
  ExpectGiven(placemarksManager, "placemarksManager");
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

GeoCoordinate TimeMachine::CalculateCoordinateNow(const GeoCoordinate& coordinateAtSpecifiedTime, UtcTime time,
                                                  const Vector3& cameraPosition) const {
  const auto then = GetPositionAndRotationAtTime(time);
  if (!then) return coordinateAtSpecifiedTime;
  const float rootYaw = ToEuler(_placemarksManager->GetSceneRootGlobalRotation()).y;
  const Vector3 moved = FromEuler({0, -rootYaw, 0}) * (cameraPosition - then->Position);
  const GeoCoordinate now =
      coordinateAtSpecifiedTime +
      GpsUtils::ConvertMetersToGeodetic(moved.z, moved.x, moved.y, coordinateAtSpecifiedTime.Latitude);
  _log->LogTraceFormat(
      "Position delta after rotation (x: {0}, y: {1}, z {2}), "
      "[current position (x: {3}, y: {4}, z {5}), position at time (x: {6}, y: {7}, z {8})] "
      "based on the time {9:MM/dd/yyyy HH:mm:ss.ff}, location from gnss {10}, after offset {11}",
      moved.x, moved.y, moved.z, cameraPosition.x, cameraPosition.y, cameraPosition.z, then->Position.x,
      then->Position.y, then->Position.z, time, coordinateAtSpecifiedTime, now);
  return now;
}

}  // namespace plom
