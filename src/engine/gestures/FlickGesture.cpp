#include "FlickGesture.h"

#include "Clock.h"

namespace plom {

// Adds a point to the path. Removes points older than MaximumSeconds, except the newest: the start is interpolated.
void FlickGesture::AddPoint(const Vector2& pixels) {
  const double now = CurrentClock().FrameSeconds();
  while (_path.size() > 1 && _path[1].Seconds <= now - MaximumSeconds) _path.erase(_path.begin());
  _path.push_back({now, pixels});
}

void FlickGesture::OnPressed(const PointerEvent& pointer) {
  if (Pointers().size() > 1) return SetState(GestureState::Failed);
  _path.clear();
  AddPoint(pointer.Position);
}

void FlickGesture::OnTick() { AddPoint(Pointers().front().Position); }

void FlickGesture::OnReleased(const PointerEvent& pointer) {
  if (State() != GestureState::Possible) return;
  // After a press longer than MaximumSeconds, the movement since the previous frame does not count: how long the
  // pointer moved in that frame depends on the frame rate.
  constexpr double ROUNDING = 1e-6;
  if (CurrentClock().FrameSeconds() - _path.front().Seconds <= MaximumSeconds + ROUNDING) AddPoint(pointer.Position);
  const PathPoint& end = _path.back();
  const PathPoint& first = _path.front();
  const PathPoint& second = _path[std::min<std::size_t>(1, _path.size() - 1)];
  const double start = std::max(end.Seconds - MaximumSeconds, first.Seconds), seconds = end.Seconds - start;
  const double ratio = start > first.Seconds ? (start - first.Seconds) / (second.Seconds - first.Seconds) : 0;
  const Vector2 movement = end.Pixels - glm::mix(first.Pixels, second.Pixels, static_cast<float>(ratio));
  const bool isHorizontal = std::abs(movement.x) > std::abs(movement.y);
  const bool isAllowedDirection = Allowed == Direction::Any || (Allowed == Direction::Horizontal) == isHorizontal;
  if (glm::length(movement) < MinimumMillimetres * PixelsPerMillimetre() || !isAllowedDirection) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(movement, seconds);
}

void FlickGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& flick = static_cast<FlickGesture&>(copy);
  flick.MaximumSeconds = MaximumSeconds;
  flick.MinimumMillimetres = MinimumMillimetres;
  flick.Allowed = Allowed;
}

}  // namespace plom
