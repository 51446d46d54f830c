#include "RecordTimer.h"

#include "Clock.h"
#include "Text.h"

namespace plom {
namespace {
constexpr const char* TEXT_UPDATE_TIMER = "UpdateTimerText";
}

std::string FormatDuration(double seconds) {
  const auto wholeSeconds = static_cast<int>(seconds);
  return Format("{0:D2}:{1:D2}", wholeSeconds / 60 % 60, wholeSeconds % 60);
}

double RecordTimer::ElapsedSeconds() const { return _startedAt ? CurrentClock().MonotonicSeconds() - *_startedAt : 0; }

void RecordTimer::StartTimer() {
  _startedAt = CurrentClock().MonotonicSeconds();
  UpdateTimerText();
  Component::StartTimer(TEXT_UPDATE_TIMER, REPEAT_RATE, REPEAT_RATE, [this] { UpdateTimerText(); });
}

void RecordTimer::UpdateTimerText() {
  RecordedAudioTime = FormatDuration(ElapsedSeconds());
  TimerTextUpdated.Invoke(RecordedAudioTime);
}

void RecordTimer::StopTimer() {
  _startedAt.reset();
  CancelTimer(TEXT_UPDATE_TIMER);
  TimerTextUpdated.Invoke(RESET_TIMER_TEXT);
}

}  // namespace plom
