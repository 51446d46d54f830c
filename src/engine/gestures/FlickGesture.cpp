#include "FlickGesture.h"

#include "Clock.h"

namespace plom {

// The place before the stretch stays, too: the stretch begins between two frames.
void FlickGesture::Add(const Vector2& pixels) {
  const double now = CurrentClock().FrameSeconds();
  while (_way.size() > 1 && _way[1].Seconds <= now - MaximumSeconds) _way.erase(_way.begin());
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
  // A quick finger's way counts whole. Of a longer one the frame in which it is lifted is no part: for how much of it
  // the finger still moved depends on the frame rate.
  constexpr double ROUNDING = 1e-6;
  if (CurrentClock().FrameSeconds() - _way.front().Seconds <= MaximumSeconds + ROUNDING) Add(finger.Position);
  const Place& end = _way.back();
  const Place& first = _way.front();
  const Place& second = _way[std::min<std::size_t>(1, _way.size() - 1)];
  const double start = std::max(end.Seconds - MaximumSeconds, first.Seconds), seconds = end.Seconds - start;
  const double share = start > first.Seconds ? (start - first.Seconds) / (second.Seconds - first.Seconds) : 0;
  const Vector2 way = end.Pixels - glm::mix(first.Pixels, second.Pixels, static_cast<float>(share));
  const bool isHorizontal = std::abs(way.x) > std::abs(way.y);
  const bool fits = Allowed == Direction::Any || (Allowed == Direction::Horizontal) == isHorizontal;
  if (glm::length(way) < MinimumMillimetres * PixelsPerMillimetre() || !fits) return;
  SetState(GestureState::Ended);
  Flicked.Invoke(way, seconds);
}

void FlickGesture::CopyTo(Component& copy, const CopyMap& map) const {
  Gesture::CopyTo(copy, map);
  auto& flick = static_cast<FlickGesture&>(copy);
  flick.MaximumSeconds = MaximumSeconds;
  flick.MinimumMillimetres = MinimumMillimetres;
  flick.Allowed = Allowed;
}

}  // namespace plom
