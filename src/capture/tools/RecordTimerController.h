// Shows the time of a video recording, as a text and as a circle that fills.
#pragma once

#include "Graphics2d.h"

namespace plom {

class RecordTimerController : public Component {
 public:
  int RecordingLength = 10;  // seconds until the circle is full
  Ref<TextGraphic> TimerText;
  Ref<ImageGraphic> TimerCircleImage;

  void SetTimerValue(double seconds);
  // Fills a further part of the circle. If called in each frame with speed 1, the circle is full after RecordingLength.
  void FillCircle(float speed);
  void ResetTimer();
};

}  // namespace plom
