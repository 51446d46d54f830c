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
  float SwipeCapInCentimeters = 1;
  FlickGesture::Direction GestureDirection = FlickGesture::Direction::Vertical;
  SwipeDirectionChanged SwipeEvent;

  void ResetSwipeStates();  // for SwipeOnce: allows a flick in each direction again
  void EnableSwipe();
  void DisableSwipe();

  void OnCreated() override;

 private:
  void HandleFlick(const Vector2& pixels);

  Ref<FlickGesture> _flickGesture;
  std::vector<SwipeDirection> _directions;  // with SwipeOnce: the directions without a flick so far
};

}  // namespace plom
