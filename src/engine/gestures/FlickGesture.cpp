#include "FlickGesture.h"

#include "Clock.h"

namespace plom {

// Adds a point. Removes all points older than MaximumSeconds except the newest of them, because OnReleased interpolates
// the start of the flick between this point and the next one.
void FlickGesture::AddPoint(const Vector2& pixels) {
  const double now = CurrentClock().FrameStartedAt();
  while (_recentPoints.size() > 1 && _recentPoints[1].Seconds <= now - MaximumSeconds)
    _recentPoints.erase(_recentPoints.begin());
  _recentPoints.push_back({now, pixels});
}

void FlickGesture::OnPressed(const PointerEvent& pointer) {
  if (Pointers().size() > 1) return SetState(GestureState::Failed);
  _recentPoints.clear();
  AddPoint(pointer.Position);
}

void FlickGesture::OnTick() { AddPoint(Pointers().front().Position); }

void FlickGesture::OnReleased(const PointerEvent& pointer) {
  if (State() != GestureState::Possible) return;
  // Adds the position of the release only if the press was not longer than MaximumSeconds. Otherwise the flick's length
  // would depend on the frame rate.
  constexpr double ROUNDING_SECONDS = 1e-6;
  if (CurrentClock().FrameStartedAt() - _recentPoints.front().Seconds <= MaximumSeconds + ROUNDING_SECONDS)
    AddPoint(pointer.Position);
  const PathPoint& lastPoint = _recentPoints.back();
  const PathPoint& oldestPoint = _recentPoints.front();
  const PathPoint& nextPoint = _recentPoints[std::min<std::size_t>(1, _recentPoints.size() - 1)];
  const double startSeconds = std::max(lastPoint.Seconds - MaximumSeconds, oldestPoint.Seconds),
               durationSeconds = lastPoint.Seconds - startSeconds;
  const double ratioToNextPoint = startSeconds > oldestPoint.Seconds
                                      ? (startSeconds - oldestPoint.Seconds) / (nextPoint.Seconds - oldestPoint.Seconds)
                                      : 0;
  const Vector2 movement =
      lastPoint.Pixels - glm::mix(oldestPoint.Pixels, nextPoint.Pixels, static_cast<float>(ratioToNextPoint));
  const bool isHorizontal = std::abs(movement.x) > std::abs(movement.y);
  const bool isAllowedDirection =
      AllowedDirection == Direction::Any || (AllowedDirection == Direction::Horizontal) == isHorizontal;
  if (glm::length(movement) < MinimumMoveMillimetres * PixelsPerMillimetre() || !isAllowedDirection) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(movement, durationSeconds);
}

void FlickGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& flick = static_cast<FlickGesture&>(copy);
  flick.MaximumSeconds = MaximumSeconds;
  flick.MinimumMoveMillimetres = MinimumMoveMillimetres;
  flick.AllowedDirection = AllowedDirection;
}

}  // namespace plom
