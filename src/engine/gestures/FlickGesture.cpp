#include "FlickGesture.h"

#include "Clock.h"

namespace plom {

// Adds a point, and removes points older than MaximumSeconds. Keeps the last one of these, because OnReleased
// interpolates the start of the flick between the first two points.
void FlickGesture::AddPoint(const Vector2& position) {
  const double now = CurrentClock().FrameStartedAt();
  while (_recentPoints.size() > 1 && _recentPoints[1].ReachedAt <= now - MaximumSeconds)
    _recentPoints.erase(_recentPoints.begin());
  _recentPoints.push_back({now, position});
}

void FlickGesture::OnPressed(const PointerEvent& pointer) {
  if (Pointers().size() > 1) return SetState(GestureState::Failed);
  _recentPoints.clear();
  AddPoint(pointer.Position);
}

void FlickGesture::OnTick() { AddPoint(Pointers().front().Position); }

void FlickGesture::OnReleased(const PointerEvent& pointer) {
  if (State() != GestureState::Possible) return;
  // Adds the position of the release only if the press was not longer than MaximumSeconds. After a longer press, this
  // position would make the flick's length depend on the frame rate.
  constexpr double ROUNDING_SECONDS = 1e-6;
  if (CurrentClock().FrameStartedAt() - _recentPoints.front().ReachedAt <= MaximumSeconds + ROUNDING_SECONDS)
    AddPoint(pointer.Position);
  const PathPoint& lastPoint = _recentPoints.back();
  const PathPoint& oldestPoint = _recentPoints.front();
  const PathPoint& secondPoint = _recentPoints[std::min<std::size_t>(1, _recentPoints.size() - 1)];
  const double flickStartedAt = std::max(lastPoint.ReachedAt - MaximumSeconds, oldestPoint.ReachedAt),
               durationSeconds = lastPoint.ReachedAt - flickStartedAt;
  const double ratioToSecondPoint =
      flickStartedAt > oldestPoint.ReachedAt
          ? (flickStartedAt - oldestPoint.ReachedAt) / (secondPoint.ReachedAt - oldestPoint.ReachedAt)
          : 0;
  const Vector2 flickPixels =
      lastPoint.Position - glm::mix(oldestPoint.Position, secondPoint.Position, static_cast<float>(ratioToSecondPoint));
  const bool isHorizontal = std::abs(flickPixels.x) > std::abs(flickPixels.y);
  const bool isAllowedDirection =
      AllowedDirection == Direction::Any || (AllowedDirection == Direction::Horizontal) == isHorizontal;
  if (glm::length(flickPixels) < MinimumMoveMillimetres * PixelsPerMillimetre() || !isAllowedDirection) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(flickPixels, durationSeconds);
}

void FlickGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& gestureCopy = static_cast<FlickGesture&>(copy);
  gestureCopy.MaximumSeconds = MaximumSeconds;
  gestureCopy.MinimumMoveMillimetres = MinimumMoveMillimetres;
  gestureCopy.AllowedDirection = AllowedDirection;
}

}  // namespace plom
