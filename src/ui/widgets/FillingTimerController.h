// A circle that fills when the user does nothing, and then acts.
#pragma once

#include "Graphics2d.h"

namespace plom {

class FillingTimerController : public Component {
 public:
  float AnimationTime = 5;  // seconds, as the next
  float DelayTime = 3;
  Event<> OnTimerEnd;
  Ref<ImageGraphic> CircleImage;  // filled around its middle

  // Every action of the user that should postpone the other calls it.
  void ResetTimer();
  void OnEveryFrame() override;

 private:
  float _timer = 0;
};

// On a button: what it would do comes by itself once the circle behind its icon is full.
FillingTimerController& AddCountdown(SceneObject& button, Colour colour = WHITE.WithAlpha(0.35f));

}  // namespace plom
