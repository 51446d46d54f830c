// Measures the time of a voice recording, and formats it as a text.
#pragma once

#include "Component.h"
#include "TypedEvents.h"

namespace plom {

class RecordTimer : public Component {
 public:
  static constexpr double REPEAT_RATE = 0.5;  // seconds between two updates of the text
  static constexpr const char* RESET_TIMER_TEXT = "00:00";

  StringEvent TimerTextUpdated;
  std::string RecordedAudioTime = RESET_TIMER_TEXT;  // the elapsed time as a text; StopTimer() does not reset it

  void StartTimer();
  void StopTimer();               // raises TimerTextUpdated with "00:00"
  double ElapsedSeconds() const;  // since the start; 0 if the timer is stopped

 private:
  void UpdateTimerText();

  std::optional<double> _startedAt;  // monotonic seconds; empty if the timer is stopped
};

// Returns minutes and seconds, such as "01:05". Hours are omitted: 3600 seconds are "00:00".
std::string FormatDuration(double seconds);

}  // namespace plom
