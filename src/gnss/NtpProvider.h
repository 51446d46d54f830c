// Measures regularly how far the phone's clock is off, and corrects times by the average. If the clock is set while the
// application runs, network time does not change, because it continues with the monotonic clock. But the monotonic
// clock may stop while the phone sleeps. So if the clock has changed in a pause, the new time is used until two
// responses of the server agree. Until then, and before the first response, fixes can show that the phone's
// clock is ahead.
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

  Routine MeasureClockOffset();
  int HandleResponse(const Job<Duration>& query);  // returns the seconds until the next query
  void AddToMean(Duration offset);
  int GetDelaySeconds() const;
  UtcTime ToSteadyTime(UtcTime date) const;

  const LogPtr _log;
  double _nextQueryAt = 0;  // monotonic seconds
  // All offsets relate to a steady clock: the phone's clock as it would be if it had not been set while the application
  // ran.
  Duration _referenceClockOffset;
  std::optional<Duration> _clockOffsetAtPause;
  std::deque<Duration> _serverOffsets;  // the last ten offsets that were accepted
  Milliseconds _averageTimeShift{0};
  std::optional<Duration> _rejectedOffset;         // the last response's offset, if it was not accepted
  bool _isMeanUncertain = false;                   // after the clock has changed in a pause
  std::deque<std::pair<double, double>> _fixAges;  // of the last minute: time of arrival, age in seconds
  Milliseconds _shiftFromFixes{0};                 // correction by fixes, while no response is reliable
};

}  // namespace plom
