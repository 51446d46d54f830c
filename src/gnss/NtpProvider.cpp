#include "NtpProvider.h"

#include <array>
#include <cmath>
#include <numeric>

#include "AppSettings.h"
#include "Clock.h"
#include "ErrorReason.h"
#include "GnssDataExtensions.h"
#include "LogManager.h"
#include "Task.h"
#include "TimeOfDay.h"

namespace plom {
namespace {

constexpr int MAX_POLL_INTERVAL_SECONDS = 60;
constexpr Duration MAX_DIFFERENCE = std::chrono::milliseconds(500);  // between two of the server's responses that agree

// Returns the change of UtcMinusMonotonic() since it returned this offset. Ignores small corrections by the system.
Duration ClockChangeSince(Duration clockOffset) {
  constexpr Duration MIN_CHANGE = std::chrono::milliseconds(20);
  const Duration change = UtcMinusMonotonic() - clockOffset;
  return std::chrono::abs(change) > MIN_CHANGE ? change : Duration(0);
}

bool HasClockChangedSince(Duration clockOffset) { return ClockChangeSince(clockOffset).count() != 0; }

}  // namespace

Duration UtcMinusMonotonic() {
  return CurrentClock().UtcNow().time_since_epoch() - SecondsToDuration(CurrentClock().MonotonicSeconds());
}

NtpProvider::NtpProvider() : _log(LogManager::GetLogger<NtpProvider>()), _referenceClockOffset(UtcMinusMonotonic()) {}

UtcTime NtpProvider::GetNetworkTime() const { return ToNetworkTime(CurrentClock().UtcNow()); }
UtcTime NtpProvider::ToNetworkTime(UtcTime date) const {
  return ToSteadyTime(date) + _averageTimeShift + _shiftFromFixes;
}
UtcTime NtpProvider::ToSteadyTime(UtcTime date) const { return date - ClockChangeSince(_referenceClockOffset); }

void NtpProvider::OnFirstFrame() {
  _log->LogInfo("Start is called");
  auto measuring = AsTask(MeasureClockOffset());
  measuring.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted())
      _log->LogErrorFormat("Failed to calculate time shift, previous value {0} will be used, reason {1}",
                           DurationText(_averageTimeShift), MessageOf(task.Exception()));
  });
  RunCoroutine(measuring, *this);
}

void NtpProvider::OnPause(bool isPaused) {
  if (isPaused) {
    _clockOffsetAtPause = UtcMinusMonotonic();
    return;
  }
  const auto offsetAtPause = std::exchange(_clockOffsetAtPause, std::nullopt);
  const Duration change = offsetAtPause ? ClockChangeSince(*offsetAtPause) : Duration(0);
  if (change.count() == 0) return;
  _referenceClockOffset += change;
  _isMeanUncertain = !_serverOffsets.empty();
  _rejectedOffset.reset();
  _fixAges.clear();
  _shiftFromFixes = {};
  _nextQueryAt = 0;
}

Routine NtpProvider::MeasureClockOffset() {
  const AppSettings& settings = AppSettings::Instance();
  while (true) {
    const Duration clockOffset = UtcMinusMonotonic();
    const auto query = RunJob([host = settings.NetworkTimeHost, port = settings.NetworkTimePort] {
      return QueryClockOffset(host, static_cast<std::uint16_t>(port));
    });
    co_yield query;
    if (HasClockChangedSince(clockOffset)) continue;  // the response is wrong if the clock was set during the query
    _nextQueryAt = CurrentClock().MonotonicSeconds() + HandleResponse(*query);
    const Until next{[this, clockOffset] {
      return CurrentClock().MonotonicSeconds() >= _nextQueryAt || HasClockChangedSince(clockOffset);
    }};
    co_yield next;
  }
}

int NtpProvider::HandleResponse(const Job<Duration>& query) {
  constexpr int REPEAT_AFTER_SECONDS = 2, REPEAT_AGAIN_AFTER_SECONDS = 8;
  int delay = GetDelaySeconds();
  try {
    const Duration response = query.Result(), offset = response + ClockChangeSince(_referenceClockOffset);
    const auto agreesWith = [&](Duration other) { return std::chrono::abs(offset - other) < MAX_DIFFERENCE; };
    const bool isExpected = _serverOffsets.empty() || (!_isMeanUncertain && agreesWith(_averageTimeShift));
    const auto lastRejected = std::exchange(_rejectedOffset, isExpected ? std::nullopt : std::optional(offset));
    if (isExpected) {
      AddToMean(offset);
    } else if (lastRejected && agreesWith(*lastRejected)) {
      _rejectedOffset.reset();
      _serverOffsets.clear();
      AddToMean(*lastRejected);
      AddToMean(offset);
    } else {
      delay = lastRejected ? REPEAT_AGAIN_AFTER_SECONDS : REPEAT_AFTER_SECONDS;
    }
    _log->LogInfoFormat("Ntp offset is {0}, next delay {1} seconds.", DurationText(response), delay);
  } catch (const std::exception& error) {
    if (dynamic_cast<const SntpProtocolError*>(&error)) delay = MAX_POLL_INTERVAL_SECONDS;
    _log->LogWarningFormat("Ntp call exception with message {0}, next delay {1} seconds", error.what(), delay);
  }
  return delay;
}

// Detects that the phone's clock is ahead: then all fixes of the last minute seem to be more than 3 s old.
void NtpProvider::OnFix(const GnssData& fix) {
  constexpr double USUAL_AGE = 0.2, MAX_USUAL_AGE = 3, WINDOW = 60;  // seconds
  if (!fix.MetaInfo.Gga.FixTime || (!_serverOffsets.empty() && !_isMeanUncertain)) return;
  const UtcTime arrival = ToSteadyTime(fix.CreationTimeUtc) + _averageTimeShift;
  const double now = CurrentClock().MonotonicSeconds();
  _fixAges.emplace_back(now, SecondsBetween(FormFixTime(arrival, *fix.MetaInfo.Gga.FixTime), arrival));
  while (now - _fixAges.front().first > WINDOW) _fixAges.pop_front();
  const double age = std::ranges::min_element(_fixAges, {}, &std::pair<double, double>::second)->second;
  _shiftFromFixes = Milliseconds(age > MAX_USUAL_AGE ? std::llround((USUAL_AGE - age) * 1000) : 0);
}

void NtpProvider::AddToMean(Duration offset) {
  constexpr std::size_t MAX_COUNT = 10;
  _serverOffsets.push_back(offset);
  if (_serverOffsets.size() > MAX_COUNT) _serverOffsets.pop_front();
  const Duration sum = std::accumulate(_serverOffsets.begin(), _serverOffsets.end(), Duration(0));
  const double milliseconds = std::chrono::duration<double, std::milli>(sum).count();
  _averageTimeShift = Milliseconds(std::llround(milliseconds / static_cast<double>(_serverOffsets.size())));
  _isMeanUncertain = false;
  _shiftFromFixes = {};
}

int NtpProvider::GetDelaySeconds() const {
  constexpr std::array DELAYS{8, 8, 8, 16, 16, 16, 16, 32, 32, 32};
  return _serverOffsets.size() < DELAYS.size() ? DELAYS[_serverOffsets.size()] : MAX_POLL_INTERVAL_SECONDS;
}

}  // namespace plom
