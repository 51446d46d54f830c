#include "TrackingWatch.h"

#include "Clock.h"
#include "Phone.h"
#include "SceneExtensions.h"

namespace plom {

void TrackingWatch::OnCreated() {
  CurrentPhone().Ar->OriginChanged.AddListener(this, [this] {
    _trackedSince = CurrentClock().MonotonicSeconds();
    if (_trackingLoss) _trackingLoss->HasOriginChanged = true;
    OriginChanged.Invoke();
  });
}

void TrackingWatch::OnFirstFrame() {
  _camera = &MainCamera();
  _lastCameraPosition = _camera->LocalPosition();
}

bool TrackingWatch::IsTrackingPending() const {
  return !_isTrackingWorking && CurrentPhone().Ar->State() != ArTrackingState::Unsupported;
}

Vector3 TrackingWatch::PositionWithoutJumps() const { return MainCamera().Position() - _sumOfJumps; }

double TrackingWatch::SecondsSinceTrackingLoss() const {
  return _trackingLoss ? CurrentClock().MonotonicSeconds() - _trackingLoss->LostAt : 0;
}

void TrackingWatch::OnEveryFrame() {
  constexpr double MAX_CAMERA_SPEED = 3;       // metres per second; while tracking is lost, faster movements are jumps
  constexpr double MIN_JUMP_WHILE_LOST = 0.5;  // metres; shorter movements are no jumps
  const double now = CurrentClock().FrameStartedAt(), frameSeconds = now - std::exchange(_lastFrameAt, now);
  // Uses the duration of the longer of the last two frames, because the camera image may be one frame late.
  const double movementSeconds = std::max(frameSeconds, std::exchange(_lastFrameSeconds, frameSeconds));
  const bool wasTrackingWorking =
      std::exchange(_isTrackingWorking, CurrentPhone().Ar->State() == ArTrackingState::SessionTracking);
  const Vector3 cameraPosition = _camera->LocalPosition(),
                lastCameraPosition = std::exchange(_lastCameraPosition, cameraPosition),
                movement = cameraPosition - lastCameraPosition;
  if (_isTrackingWorking && !wasTrackingWorking) _trackedSince = CurrentClock().MonotonicSeconds();
  if (wasTrackingWorking && !_isTrackingWorking)
    _trackingLoss.emplace(
        TrackingLoss{.LostAt = now, .LastTrackedPosition = lastCameraPosition, .WasFixAwaited = WaitsForGnssFix});
  const Vector3 lastVelocity = _recentVelocity;
  const bool isJump = DetectJump(movement, static_cast<float>(movementSeconds));
  if (!_trackingLoss && _isTrackingWorking && isJump) {
    _lastJumpAt = CurrentClock().MonotonicSeconds();
    _sumOfJumps += movement;
    CameraJumped.Invoke(movement);
  }
  if (!_trackingLoss) return;
  if (!wasTrackingWorking && glm::length(movement) > std::max(MIN_JUMP_WHILE_LOST, MAX_CAMERA_SPEED * movementSeconds))
    _trackingLoss->HasCameraJumped = true;
  if (_isTrackingWorking) {
    _recentVelocity = lastVelocity;  // without the last movement, because it may be a jump
    return OnTrackingRecovered(movement, isJump);
  }
  _trackingLoss->MaxDistanceWhileLost =
      std::max(_trackingLoss->MaxDistanceWhileLost, glm::distance(cameraPosition, _trackingLoss->LastTrackedPosition));
}

// A jump is a movement of the camera that clearly differs from its recent velocity. Steady fast movement, such as in a
// vehicle, is no jump, even if the display shows each camera image for two frames.
bool TrackingWatch::DetectJump(const Vector3& movement, float seconds) {
  constexpr float MIN_JUMP_DISTANCE = 0.15f;         // metres; shorter movements are no jumps
  constexpr float MAX_SPEED_CHANGE = 2;              // metres per second; smaller changes are no jumps
  constexpr float MAX_RELATIVE_SPEED_CHANGE = 1.5f;  // multiple of the recent speed; smaller changes are no jumps
  constexpr float LAST_FRAME_WEIGHT = 0.2f;          // weight of the last frame in the smoothed velocity
  const float unexpectedDistance = glm::length(movement - _recentVelocity * seconds);
  const float maxUnexpectedDistance =
      std::max(MAX_SPEED_CHANGE, MAX_RELATIVE_SPEED_CHANGE * glm::length(_recentVelocity)) * seconds;
  if (seconds > 0) _recentVelocity = glm::mix(_recentVelocity, movement / seconds, LAST_FRAME_WEIGHT);
  return unexpectedDistance > std::max(MIN_JUMP_DISTANCE, maxUnexpectedDistance);
}

// Called when tracking works again. Unless tracking has a new origin, there are two cases:
// - The camera has jumped, or its last movement repeats more than half of the shift by the receiver's fixes. So
//   tracking has found its old position. Undoes the shift. If this position was already wrong, because a fix was
//   awaited when tracking was lost, invokes RelocalisationFailed.
// - Otherwise, invokes RelocalisationFailed after a shift, or after a long movement that did not end with a jump.
void TrackingWatch::OnTrackingRecovered(const Vector3& lastMovement, bool isJump) {
  constexpr float MAX_NEGLIGIBLE_SHIFT = 0.1f,  // metres
      MAX_RELIABLE_DISTANCE = 2;                // metres; the phone's estimate of a longer movement may be wrong
  const TrackingLoss loss = *std::exchange(_trackingLoss, {});
  const bool hasCameraRepeatedShift = glm::length(lastMovement - loss.OriginShift) < glm::length(lastMovement);
  if (loss.HasOriginChanged) return;
  if (loss.HasCameraJumped || hasCameraRepeatedShift) {
    _camera->Parent()->Translate(-loss.OriginShift);
    if (loss.WasFixAwaited) RelocalisationFailed.Invoke();
  } else if (glm::length(loss.OriginShift) > MAX_NEGLIGIBLE_SHIFT ||
             (loss.MaxDistanceWhileLost > MAX_RELIABLE_DISTANCE && !isJump)) {
    RelocalisationFailed.Invoke();
  }
}

void TrackingWatch::ShiftCamera(const Vector3& shift) {
  _trackingLoss->OriginShift += shift;
  _camera->Parent()->Translate(shift);
}

}  // namespace plom
