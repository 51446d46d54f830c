// A countdown that the user sees as a circle that fills up. At the end, it raises an event and starts again.
#pragma once

#include "Graphics2d.h"

namespace plom {

class FillingTimerController : public Component {
 public:
  float AnimationTime = 5;  // the circle fills in this time, in seconds
  float DelayTime = 3;      // the circle stays empty for this time first, in seconds
  Event<> OnTimerEnd;
  Ref<ImageGraphic> CircleImage;  // filled as a growing sector

  // Restarts the countdown. Call it after each action of the user that should delay the end.
  void ResetTimer();
  void OnEveryFrame() override;

 private:
  float _timer = 0;
};

// Adds a countdown to a button, as a circle behind the button's icon. The caller must handle OnTimerEnd like a click.
FillingTimerController& AddCountdown(SceneObject& button, Colour colour = WHITE.WithAlpha(0.35f));

}  // namespace plom
