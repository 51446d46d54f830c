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
  _lastPosition = _camera->LocalPosition();
}

bool TrackingWatch::IsWorthWaitingFor() const {
  return !_isTrackingWorking && CurrentPhone().Ar->State() != ArTrackingState::Unsupported;
}

Vector3 TrackingWatch::PositionWithoutJumps() const { return MainCamera().Position() - _sumOfJumps; }

double TrackingWatch::SecondsLost() const {
  return _trackingLoss ? CurrentClock().MonotonicSeconds() - _trackingLoss->Since : 0;
}

void TrackingWatch::OnEveryFrame() {
  constexpr double MAX_SPEED = 3;   // metres per second; while tracking is lost, faster movements are jumps
  constexpr double MIN_JUMP = 0.5;  // metres; shorter steps are no jumps
  const double now = CurrentClock().FrameSeconds(), frameSeconds = now - std::exchange(_lastFrameAt, now);
  // Uses the longer of the last two frames, as the camera image may be one frame late.
  const double stepSeconds = std::max(frameSeconds, std::exchange(_lastFrameSeconds, frameSeconds));
  const bool wasWorking =
      std::exchange(_isTrackingWorking, CurrentPhone().Ar->State() == ArTrackingState::SessionTracking);
  const Vector3 position = _camera->LocalPosition(), lastPosition = std::exchange(_lastPosition, position),
                step = position - lastPosition;
  if (_isTrackingWorking && !wasWorking) _trackedSince = CurrentClock().MonotonicSeconds();
  if (wasWorking && !_isTrackingWorking) _trackingLoss.emplace(Loss{.Since = now, .LastTrackedPosition = lastPosition});
  const bool isJump = IsJump(step, static_cast<float>(stepSeconds));
  if (!_trackingLoss && _isTrackingWorking && isJump) {
    _lastJumpAt = CurrentClock().MonotonicSeconds();
    _sumOfJumps += step;
    Jumped.Invoke(step);
  }
  if (!_trackingLoss) return;
  if (!wasWorking && glm::length(step) > std::max(MIN_JUMP, MAX_SPEED * stepSeconds)) _trackingLoss->HasJumped = true;
  if (_isTrackingWorking) return EndLoss(step, isJump);
  _trackingLoss->MaxReportedDistance =
      std::max(_trackingLoss->MaxReportedDistance, glm::distance(position, _trackingLoss->LastTrackedPosition));
}

// True if the step clearly differs from the recent velocity. So there is no jump if the user runs or is in a vehicle,
// or if the display shows each camera image for two frames.
bool TrackingWatch::IsJump(const Vector3& step, float seconds) {
  constexpr float MIN_JUMP = 0.15f;            // metres; shorter steps are no jumps
  constexpr float MAX_SPEED_CHANGE = 2;        // metres per second; smaller changes of the speed are no jumps
  constexpr float MAX_RELATIVE_CHANGE = 1.5f;  // as a ratio of the recent speed; smaller changes are no jumps
  constexpr float LAST_FRAME_WEIGHT = 0.2f;    // of the last frame's speed, in the average
  const float deviation = glm::length(step - _recentVelocity * seconds);
  const float maxDeviation = std::max(MAX_SPEED_CHANGE, MAX_RELATIVE_CHANGE * glm::length(_recentVelocity)) * seconds;
  if (seconds > 0) _recentVelocity = glm::mix(_recentVelocity, step / seconds, LAST_FRAME_WEIGHT);
  return deviation > std::max(MIN_JUMP, maxDeviation);
}

// Called when tracking works again. Undoes the receiver's shift of the camera if tracking has found its old position:
// the camera has jumped, or it is nearer to its last position without the shift.
void TrackingWatch::EndLoss(const Vector3& lastStep, bool isJump) {
  constexpr float NEGLIGIBLE_SHIFT = 0.1f, RELIABLE_DISTANCE = 2;  // metres; shorter shifts and distances are ignored
  const Loss loss = *std::exchange(_trackingLoss, {});
  const bool isNearerWithoutShift = glm::length(lastStep - loss.OriginShift) < glm::length(lastStep);
  if (loss.HasOriginChanged) return;
  if (loss.HasJumped || isNearerWithoutShift)
    _camera->Parent()->Translate(-loss.OriginShift);
  else if (glm::length(loss.OriginShift) > NEGLIGIBLE_SHIFT ||
           (loss.MaxReportedDistance > RELIABLE_DISTANCE && !isJump))
    RelocalisationFailed.Invoke();
}

void TrackingWatch::ShiftCamera(const Vector3& shift) {
  _trackingLoss->OriginShift += shift;
  _camera->Parent()->Translate(shift);
}

}  // namespace plom
