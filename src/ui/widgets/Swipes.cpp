#include "Swipes.h"

namespace plom {

void SwipeEventHandler::OnCreated() {
  ResetSwipeStates();
  _flickGesture = &Object().GetOrAdd<FlickGesture>();
  _flickGesture->AllowedDirection = GestureDirection;
  _flickGesture->MinimumMoveMillimetres = 10 * SwipeCapInCentimeters;
  _flickGesture->Flicked.AddListener(this, [this](const Vector2& pixels, double) { HandleFlick(pixels); });
}

void SwipeEventHandler::HandleFlick(const Vector2& pixels) {
  const SwipeDirection direction = pixels.y > 0 ? SwipeDirection::Up : SwipeDirection::Down;
  if (SwipeOnce && std::erase(_directions, direction) == 0) return;
  SwipeEvent.Invoke(direction);
}

void SwipeEventHandler::ResetSwipeStates() { _directions = {SwipeDirection::Up, SwipeDirection::Down}; }
void SwipeEventHandler::EnableSwipe() { _flickGesture->SetEnabled(true); }
void SwipeEventHandler::DisableSwipe() { _flickGesture->SetEnabled(false); }

}  // namespace plom
