// The running time of a voice recording as a text.
#pragma once

#include "Component.h"
#include "TypedEvents.h"

namespace plom {

class RecordTimer : public Component {
 public:
  static constexpr double REPEAT_RATE = 0.5;  // seconds
  static constexpr const char* RESET_TIMER_TEXT = "00:00";

  StringEvent TimerTextUpdated;
  std::string RecordedAudioTime = RESET_TIMER_TEXT;  // the last text of a recording; stays after its end

  void StartTimer();
  void StopTimer();        // the shown text starts anew
  double Seconds() const;  // since the start; 0 when stopped

 private:
  void UpdateTimerText();

  std::optional<double> _start;
};

// "01:05"
std::string FormatDuration(double seconds);

}  // namespace plom
