#include "FlickGesture.h"

#include "Clock.h"

namespace plom {

void FlickGesture::Add(const Vector2& pixels) {
  const double now = CurrentClock().FrameSeconds();
  std::erase_if(_way, [&](const Place& place) { return place.Seconds < now - MaximumSeconds; });
  _way.push_back({now, pixels});
}

void FlickGesture::OnPressed(const PointerEvent& finger) {
  if (Fingers().size() > 1) return SetState(GestureState::Failed);
  _way.clear();
  Add(finger.Position);
}

void FlickGesture::OnTick() { Add(Fingers().front().Position); }

void FlickGesture::OnReleased(const PointerEvent& finger) {
  if (State() != GestureState::Possible) return;
  Add(finger.Position);
  const Vector2 way = finger.Position - _way.front().Pixels;
  const double seconds = _way.back().Seconds - _way.front().Seconds;
  const bool isHorizontal = std::abs(way.x) > std::abs(way.y);
  const bool fits = Allowed == Direction::Any || (Allowed == Direction::Horizontal) == isHorizontal;
  if (glm::length(way) < MinimumPixels || !fits) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(way, seconds);
}

void FlickGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& flick = static_cast<FlickGesture&>(copy);
  flick.MaximumSeconds = MaximumSeconds;
  flick.MinimumPixels = MinimumPixels;
  flick.Allowed = Allowed;
}

}  // namespace plom
