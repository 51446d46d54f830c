#include "RecordTimer.h"

#include "Clock.h"
#include "Text.h"

namespace plom {
namespace {
constexpr const char* TIMER_NAME = "UpdateTimerText";
}

std::string FormatDuration(double seconds) {
  const auto wholeSeconds = static_cast<int>(seconds);
  return Format("{0:D2}:{1:D2}", wholeSeconds / 60 % 60, wholeSeconds % 60);
}

double RecordTimer::Seconds() const { return _startSeconds ? CurrentClock().MonotonicSeconds() - *_startSeconds : 0; }

void RecordTimer::StartTimer() {
  _startSeconds = CurrentClock().MonotonicSeconds();
  UpdateTimerText();
  Component::StartTimer(TIMER_NAME, REPEAT_RATE, REPEAT_RATE, [this] { UpdateTimerText(); });
}

void RecordTimer::UpdateTimerText() {
  RecordedAudioTime = FormatDuration(Seconds());
  TimerTextUpdated.Invoke(RecordedAudioTime);
}

void RecordTimer::StopTimer() {
  _startSeconds.reset();
  CancelTimer(TIMER_NAME);
  TimerTextUpdated.Invoke(RESET_TIMER_TEXT);
}

}  // namespace plom
