#include "RecordTimer.h"

#include "Clock.h"
#include "Text.h"

namespace plom {
namespace {
constexpr const char* REPEATING = "UpdateTimerText";
}

std::string FormatDuration(double seconds) {
  const auto whole = static_cast<int>(seconds);
  return Format("{0:D2}:{1:D2}", whole / 60 % 60, whole % 60);
}

double RecordTimer::Seconds() const { return _start ? CurrentClock().MonotonicSeconds() - *_start : 0; }

void RecordTimer::StartTimer() {
  _start = CurrentClock().MonotonicSeconds();
  UpdateTimerText();
  Component::StartTimer(REPEATING, REPEAT_RATE, REPEAT_RATE, [this] { UpdateTimerText(); });
}

void RecordTimer::UpdateTimerText() {
  RecordedAudioTime = FormatDuration(Seconds());
  TimerTextUpdated.Invoke(RecordedAudioTime);
}

void RecordTimer::StopTimer() {
  _start.reset();
  CancelTimer(REPEATING);
  TimerTextUpdated.Invoke(RESET_TIMER_TEXT);
}

}  // namespace plom
