// Runs an engine with a virtual clock in tests.
#pragma once

#include <memory>

#include "Clock.h"
#include "Engine.h"
#include "EngineLog.h"

namespace plom {

class TestRig {
 public:
  static constexpr double FRAME_SECONDS = 1.0 / 30;

  // The longest time, in real seconds, for which a request or job may pause the clock. Tests of timeouts pass 0.
  static constexpr double MAX_CLOCK_PAUSE_SECONDS = 20;

  explicit TestRig(double maxClockPauseSeconds = MAX_CLOCK_PAUSE_SECONDS)
      : _clock(std::make_shared<VirtualClock>(*ParseIsoTime("2024-05-01T10:00:00Z"), maxClockPauseSeconds)) {
    SetCurrentClock(_clock);
    SetConsoleLogEnabled(false);
    _logSubscription = ListenToLog([this](const LogEntry& entry) {
      const std::lock_guard lock(_logMutex);
      _logEntries.push_back(entry);
    });
    _engine = std::make_unique<Engine>();
  }
  ~TestRig() {
    _engine.reset();
    SetConsoleLogEnabled(true);
    SetCurrentClock(nullptr);
  }

  // Runs this number of frames. While requests and jobs run, the clock is paused, and frames take no time. So use
  // Wait() to let time pass.
  void RunFrames(int count = 1, double seconds = FRAME_SECONDS) {
    for (int i = 0; i < count; ++i) {
      _clock->Advance(seconds);
      _engine->RunFrame();
    }
  }

  // Runs frames until the clock has advanced by this time, however long requests and jobs pause it.
  void Wait(double seconds, double frameSeconds = FRAME_SECONDS) {
    const double stopWaitingAt = _clock->MonotonicSeconds() + seconds - frameSeconds / 2;
    while (_clock->MonotonicSeconds() < stopWaitingAt) RunFrames(1, frameSeconds);
  }

  // Advances the clock by this time without running frames, as if the phone was locked.
  void AdvanceWithoutFrames(double seconds) {
    while (seconds > 0 && _clock->Advance(seconds) == 0) {
    }
  }

  // Runs frames until the condition is true. Returns false if that takes longer than the limit on the virtual clock.
  bool RunUntil(const std::function<bool()>& condition, double limitSeconds = 60) {
    const double stopWaitingAt = _clock->MonotonicSeconds() + limitSeconds;
    while (!condition()) {
      if (_clock->MonotonicSeconds() > stopWaitingAt) return false;
      RunFrames();
    }
    return true;
  }

  VirtualClock& Clock() { return *_clock; }
  Engine& TheEngine() { return *_engine; }

  std::vector<LogEntry> Log() const {
    const std::lock_guard lock(_logMutex);
    return _logEntries;
  }
  // Returns the number of log entries that contain the text.
  int LogCount(std::string_view text) const {
    const auto entries = Log();
    return static_cast<int>(std::count_if(entries.begin(), entries.end(), [&](const LogEntry& entry) {
      return entry.Text.find(text) != std::string::npos;
    }));
  }
  void ClearLog() {
    const std::lock_guard lock(_logMutex);
    _logEntries.clear();
  }

 private:
  std::shared_ptr<VirtualClock> _clock;
  mutable std::mutex _logMutex;
  std::vector<LogEntry> _logEntries;
  Subscription _logSubscription;
  std::unique_ptr<Engine> _engine;
};

}  // namespace plom
