// Measures again and again how far the phone's clock is off, and corrects times by the mean. Whoever sets the clock
// while the application runs changes nothing: network time runs on with the count of seconds. That may stand still
// while the phone sleeps. So a clock that was set in a pause is believed, until two answers of the server agree. While
// no server has answered, fixes tell of a clock that is ahead.
#pragma once

#include <deque>

#include "Component.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "Jobs.h"
#include "SntpClient.h"

namespace plom {

// The phone's clock against the count of seconds: changes only when somebody sets it, or when it has gone on while the
// phone slept.
Duration UtcMinusMonotonic();

// Asks the server of AppSettings from its first frame on. Until the first answer network time is the phone's own.
class NtpProvider : public Component, public INtpProvider {
 public:
  NtpProvider();

  UtcTime GetNetworkTime() const override;
  UtcTime ToNetworkTime(UtcTime date) const override;

  void OnFix(const GnssData& fix) override;

  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;

 private:
  using Milliseconds = std::chrono::milliseconds;

  Routine Measure();
  int Learn(const Job<Duration>& query);  // seconds until the next one
  void AddToMean(Duration offset);
  int GetDelaySeconds() const;
  UtcTime ToSteadyTime(UtcTime date) const;

  const LogPtr _log;
  double _due = 0;  // when the server is asked next, on the count of seconds
  // All offsets are those of a steady clock: the phone's as it would run on if nobody had set it since.
  Duration _setting;
  std::optional<Duration> _settingAtPause;
  std::deque<Duration> _offsets;  // the last ten that count
  Milliseconds _averageTimeShift{0};
  std::optional<Duration> _doubtful;            // the last offset, when it did not count
  bool _isMeanDoubtful = false;                 // since a pause
  std::deque<std::pair<double, double>> _ages;  // seconds, of the last minute's fixes, with when they were heard
  Milliseconds _heardShift{0};                  // what these tell of besides
};

}  // namespace plom
