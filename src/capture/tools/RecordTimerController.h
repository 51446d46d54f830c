// The time of a film that is being recorded, as a text and a circle that closes.
#pragma once

#include "Graphics2d.h"

namespace plom {

class RecordTimerController : public Component {
 public:
  int RecordingLength = 10;  // seconds until the circle is closed
  Ref<TextGraphic> TimerText;
  Ref<ImageGraphic> TimerCircleImage;

  void SetTimerValue(double seconds);
  void FillCircle(float step);  // once a frame; 1 closes it in time
  void ResetTimer();
};

}  // namespace plom
