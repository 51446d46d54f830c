// Measures again and again how far the phone's clock is off, and corrects times by the mean. When the clock is set, it
// measures at once, and the mean starts anew. While no server has ever answered, fixes tell of a clock that is ahead.
#pragma once

#include <deque>

#include "Component.h"
#include "ILog.h"
#include "INtpProvider.h"
#include "Jobs.h"
#include "SntpClient.h"

namespace plom {

// Asks the server of AppSettings from its first frame on. Until the first answer network time is the phone's own.
class NtpProvider : public Component, public INtpProvider {
 public:
  NtpProvider();

  UtcTime GetNetworkTime() const override;
  UtcTime ToNetworkTime(UtcTime date) const override { return date + _averageTimeShift; }

  void HearFix(const GnssData& fix) override;

  void OnFirstFrame() override;

 private:
  Routine Measure();
  int Learn(const Job<Duration>& query);  // seconds until the next one
  void AddToMean(Duration offset);
  int GetDelaySeconds() const;

  const LogPtr _log;
  std::chrono::milliseconds _averageTimeShift{0};
  int _calculatedShiftsNumber = 0;
  std::deque<std::pair<UtcTime, double>> _ages;  // seconds, of the last minute's fixes, with their arrival
  std::optional<Duration> _doubtful;             // the last offset, when it was far from the mean
};

}  // namespace plom
