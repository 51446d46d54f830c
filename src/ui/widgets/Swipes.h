// Vertical flicks as screens understand them.
#pragma once

#include "Event.h"
#include "Recognisers.h"

namespace plom {

enum class SwipeDirection { Up, Down };
using SwipeDirectionChanged = Event<SwipeDirection>;

// Tells flicks on its object, each direction once or every time.
class SwipeEventHandler : public Component {
 public:
  bool SwipeOnce = false;
  float SwipeCapInCentimeters = 1;
  FlickGesture::Direction GestureDirection = FlickGesture::Direction::Vertical;
  SwipeDirectionChanged SwipeEvent;

  void ResetSwipeStates();  // arms both directions again
  void EnableSwipe();
  void DisableSwipe();

  void OnCreated() override;

 private:
  void FlickRecognised(const Vector2& pixels);

  Ref<FlickGesture> _flickGesture;
  std::vector<SwipeDirection> _directions;
};

}  // namespace plom
