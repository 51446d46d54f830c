#include "TrackingWatch.h"

#include "Clock.h"
#include "Phone.h"
#include "SceneExtensions.h"

namespace plom {

void TrackingWatch::OnCreated() {
  CurrentPhone().Ar->OriginChanged.AddListener(this, [this] {
    _knownSince = CurrentClock().MonotonicSeconds();
    if (_loss) _loss->HasOriginChanged = true;
    OriginChanged.Invoke();
  });
}

void TrackingWatch::OnFirstFrame() {
  _camera = &MainCamera();
  _lastPlace = _camera->LocalPosition();
}

bool TrackingWatch::IsWorthWaitingFor() const {
  return !_isWorking && CurrentPhone().Ar->State() != ArTrackingState::Unsupported;
}

Vector3 TrackingWatch::PositionWithoutJumps() const { return MainCamera().Position() - _jumps; }

double TrackingWatch::SecondsLost() const { return _loss ? CurrentClock().MonotonicSeconds() - _loss->Since : 0; }

void TrackingWatch::OnEveryFrame() {
  constexpr double FASTEST = 3;     // metres a second
  constexpr double FARTHEST = 0.5;  // metres
  const double now = CurrentClock().FrameSeconds(), frame = now - std::exchange(_lastFrame, now);
  const double seconds = std::max(frame, std::exchange(_frameBefore, frame));  // its picture may come with the next one
  const bool wasWorking = std::exchange(_isWorking, CurrentPhone().Ar->State() == ArTrackingState::SessionTracking);
  const Vector3 place = _camera->LocalPosition(), before = std::exchange(_lastPlace, place), step = place - before;
  if (_isWorking && !wasWorking) _knownSince = CurrentClock().MonotonicSeconds();
  if (wasWorking && !_isWorking) _loss.emplace(Loss{.Since = now, .From = before});
  const bool isJump = IsJump(step, static_cast<float>(seconds));
  if (!_loss && _isWorking && isJump) {
    _jumpedAt = CurrentClock().MonotonicSeconds();
    _jumps += step;
    Jumped.Invoke(step);
  }
  if (!_loss) return;
  if (!wasWorking && glm::length(step) > std::max(FARTHEST, FASTEST * seconds)) _loss->HasJumped = true;
  if (_isWorking) return EndLoss(step, isJump);
  _loss->Guessed = std::max(_loss->Guessed, glm::distance(place, _loss->From));
}

// Compared with where he would be by now: who rides or runs does not leap, nor where the display shows two frames for
// each picture of the camera.
bool TrackingWatch::IsJump(const Vector3& step, float seconds) {
  constexpr float SHORTEST = 0.15f;  // metres
  constexpr float FASTEST = 2;       // metres a second by which he may be faster all at once
  constexpr float UNEVEN = 1.5f;     // times his speed
  constexpr float NEWEST = 0.2f;     // share of the last frame in it
  const float metres = glm::length(step - _velocity * seconds);
  const float limit = std::max(FASTEST, UNEVEN * glm::length(_velocity)) * seconds;
  if (seconds > 0) _velocity = glm::mix(_velocity, step / seconds, NEWEST);
  return metres > std::max(SHORTEST, limit);
}

// Where nothing has jumped, tracking goes on from the one of the two places that is nearer to the last one.
void TrackingWatch::EndLoss(const Vector3& lastStep, bool isJump) {
  constexpr float SURE = 0.1f, FARTHEST_GUESS = 2;  // metres; he may have held his hand before the lens
  const Loss loss = *std::exchange(_loss, {});
  const bool isNearer = glm::length(lastStep - loss.Shift) < glm::length(lastStep);
  if (loss.HasOriginChanged) return;
  if (loss.HasJumped || isNearer)
    _camera->Parent()->Translate(-loss.Shift);
  else if (glm::length(loss.Shift) > SURE || (loss.Guessed > FARTHEST_GUESS && !isJump))
    RelocalisationFailed.Invoke();
}

void TrackingWatch::ShiftCamera(const Vector3& way) {
  _loss->Shift += way;
  _camera->Parent()->Translate(way);
}

}  // namespace plom
