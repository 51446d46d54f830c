// Events for vertical flicks.
#pragma once

#include "Event.h"
#include "Recognisers.h"

namespace plom {

enum class SwipeDirection { Up, Down };
using SwipeDirectionChanged = Event<SwipeDirection>;

// Raises an event for each flick on its object or, with SwipeOnce, only for the first flick in each direction.
class SwipeEventHandler : public Component {
 public:
  bool SwipeOnce = false;
  float SwipeCapInCentimeters = 1;  // minimum length of a flick
  FlickGesture::Direction GestureDirection = FlickGesture::Direction::Vertical;
  SwipeDirectionChanged SwipeEvent;

  void ResetSwipeStates();  // with SwipeOnce: the next flick in each direction raises the event again
  void EnableSwipe();
  void DisableSwipe();

  void OnCreated() override;

 private:
  void HandleFlick(const Vector2& pixels);

  Ref<FlickGesture> _flickGesture;
  std::vector<SwipeDirection> _directions;  // with SwipeOnce: the directions in which a flick still raises the event
};

}  // namespace plom
