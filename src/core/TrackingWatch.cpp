#include "TrackingWatch.h"

#include "Clock.h"
#include "Phone.h"
#include "SceneExtensions.h"

namespace plom {

void TrackingWatch::OnCreated() {
  CurrentPhone().Ar->FrameBeganAnew.AddListener(this, [this] {
    _knownSince = CurrentClock().MonotonicSeconds();
    if (_loss) _loss->HasBegunAnew = true;
    BeganAnew.Invoke();
  });
}

void TrackingWatch::OnFirstFrame() {
  _camera = &MainCamera();
  _lastPlace = _camera->LocalPosition();
}

bool TrackingWatch::IsWorthWaitingFor() const {
  return !_isWorking && CurrentPhone().Ar->State() != ArTrackingState::Unsupported;
}

double TrackingWatch::SecondsLost() const { return _loss ? CurrentClock().MonotonicSeconds() - _loss->Since : 0; }

void TrackingWatch::OnEveryFrame() {
  constexpr double FASTEST = 3;     // metres a second
  constexpr double FARTHEST = 0.5;  // metres
  const double now = CurrentClock().FrameSeconds(), seconds = now - std::exchange(_lastFrame, now);
  const bool wasWorking = std::exchange(_isWorking, CurrentPhone().Ar->State() == ArTrackingState::SessionTracking);
  const Vector3 step = _camera->LocalPosition() - std::exchange(_lastPlace, _camera->LocalPosition());
  if (_isWorking && !wasWorking) _knownSince = CurrentClock().MonotonicSeconds();
  if (wasWorking && !_isWorking) _loss.emplace(Loss{.Since = now});
  const bool isLeap = IsLeap(step, seconds);
  if (!_loss && _isWorking && isLeap) {
    _leaptAt = CurrentClock().MonotonicSeconds();
    Leapt.Invoke(step);
  }
  if (!_loss) return;
  if (glm::length(step) > std::max(FARTHEST, FASTEST * seconds)) _loss->HasJumped = true;
  if (_isWorking) EndLoss(step);
}

// Who rides or runs was nearly as fast in the frames before.
bool TrackingWatch::IsLeap(const Vector3& step, double seconds) {
  constexpr double SHORTEST = 0.15;  // metres
  constexpr double FASTEST = 3;      // metres a second, and times the pace before
  constexpr double NEWEST = 0.2;     // share of the last frame in the pace
  const double metres = glm::length(step), limit = FASTEST * std::max(1.0, _pace) * seconds;
  if (seconds > 0) _pace = glm::mix(_pace, metres / seconds, NEWEST);
  return metres > std::max(SHORTEST, limit);
}

// Where nothing has jumped, tracking goes on from the one of the two places that is nearer to the last one.
void TrackingWatch::EndLoss(const Vector3& lastStep) {
  constexpr float SURE = 0.1f;  // metres
  const Loss loss = *std::exchange(_loss, {});
  const bool isNearer = glm::length(lastStep - loss.Led) < glm::length(lastStep);
  if (!loss.HasBegunAnew && (loss.HasJumped || isNearer))
    _camera->Parent()->Translate(-loss.Led);
  else if (!loss.HasBegunAnew && glm::length(loss.Led) > SURE)
    StaysWhereLed.Invoke();
}

void TrackingWatch::LeadCamera(const Vector3& way) {
  _loss->Led += way;
  _camera->Parent()->Translate(way);
}

}  // namespace plom
