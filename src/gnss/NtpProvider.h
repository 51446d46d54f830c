// Provides network time: the phone's clock, corrected by the average offset that a time server has reported.
// - If the clock is set while the application runs, network time does not change. It continues with the monotonic
//   clock.
// - The monotonic clock may stop while the phone sleeps. So if the phone's clock has changed in a pause, its new time
//   is used until two responses of the server agree.
// - After such a pause, and before the first response, fixes can show that the phone's clock is ahead.
#pragma once

#include <deque>

#include "Component.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "Jobs.h"
#include "SntpClient.h"

namespace plom {

// The phone's clock minus the monotonic clock. It changes only if the clock is set, or if the monotonic clock has
// stopped while the phone slept.
Duration UtcMinusMonotonic();

// Queries the server from AppSettings, beginning with the first frame. Until the first response, uses the phone's
// clock, corrected only by OnFix().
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

  Routine MeasureClockOffsetRepeatedly();
  int HandleResponse(const Job<Duration>& query);  // returns the seconds until the next query
  void AcceptServerOffset(Duration offset);
  int GetDelaySeconds() const;
  // Converts a time of the phone's clock to the steady clock: this clock ignores changes of the phone's clock while the
  // application runs.
  UtcTime ToSteadyTime(UtcTime date) const;

  const LogPtr _log;
  double _nextQueryAt = 0;         // monotonic seconds
  Duration _referenceClockOffset;  // the steady clock minus the monotonic clock
  std::optional<Duration> _clockOffsetAtPause;
  std::deque<Duration> _serverOffsets;  // the server's time minus the steady clock, in the last ten accepted responses
  Milliseconds _averageTimeShift{0};
  std::optional<Duration> _rejectedOffset;         // of the last response, if its offset was not accepted
  bool _isAverageShiftUncertain = false;           // true after a change of the clock while the application was paused
  std::deque<std::pair<double, double>> _fixAges;  // of the last minute: monotonic time of arrival, age in seconds
  Milliseconds _timeShiftFromFixes{0};             // correction by fixes, while no response is reliable
};

}  // namespace plom
