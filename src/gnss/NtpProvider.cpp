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
// Two responses of the server agree if their offsets differ by less than this.
constexpr Duration MAX_OFFSET_DIFFERENCE = std::chrono::milliseconds(500);

// Returns how much UtcMinusMonotonic() has changed since it returned this earlier offset. Ignores small corrections by
// the system.
Duration ClockChangeSince(Duration earlierClockOffset) {
  constexpr Duration MIN_CLOCK_CHANGE = std::chrono::milliseconds(20);
  const Duration clockChange = UtcMinusMonotonic() - earlierClockOffset;
  return std::chrono::abs(clockChange) > MIN_CLOCK_CHANGE ? clockChange : Duration(0);
}

bool HasClockChangedSince(Duration earlierClockOffset) { return ClockChangeSince(earlierClockOffset).count() != 0; }

}  // namespace

Duration UtcMinusMonotonic() {
  return CurrentClock().UtcNow().time_since_epoch() - SecondsToDuration(CurrentClock().MonotonicSeconds());
}

NtpProvider::NtpProvider() : _log(LogManager::GetLogger<NtpProvider>()), _referenceClockOffset(UtcMinusMonotonic()) {}

UtcTime NtpProvider::GetNetworkTime() const { return ToNetworkTime(CurrentClock().UtcNow()); }
UtcTime NtpProvider::ToNetworkTime(UtcTime date) const {
  return ToSteadyTime(date) + _averageTimeShift + _timeShiftFromFixes;
}
UtcTime NtpProvider::ToSteadyTime(UtcTime date) const { return date - ClockChangeSince(_referenceClockOffset); }

void NtpProvider::OnFirstFrame() {
  _log->LogInfo("Start is called");
  auto measurementTask = AsTask(MeasureClockOffsetRepeatedly());
  measurementTask.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted())
      _log->LogErrorFormat("Failed to calculate time shift, previous value {0} will be used, reason {1}",
                           DurationText(_averageTimeShift), MessageOf(task.Exception()));
  });
  RunCoroutine(measurementTask, *this);
}

void NtpProvider::OnPause(bool isPaused) {
  if (isPaused) {
    _clockOffsetAtPause = UtcMinusMonotonic();
    return;
  }
  const auto clockOffsetAtPause = std::exchange(_clockOffsetAtPause, std::nullopt);
  const Duration clockChange = clockOffsetAtPause ? ClockChangeSince(*clockOffsetAtPause) : Duration(0);
  if (clockChange.count() == 0) return;
  _referenceClockOffset += clockChange;
  _isAverageShiftUncertain = !_serverOffsets.empty();
  _rejectedOffset.reset();
  _fixAges.clear();
  _timeShiftFromFixes = {};
  _nextQueryAt = 0;
}

Routine NtpProvider::MeasureClockOffsetRepeatedly() {
  const AppSettings& settings = AppSettings::Instance();
  while (true) {
    const Duration clockOffsetAtQuery = UtcMinusMonotonic();
    const auto query = RunJob([host = settings.NetworkTimeHost, port = settings.NetworkTimePort] {
      return QueryClockOffset(host, static_cast<std::uint16_t>(port));
    });
    co_yield query;
    // The response is wrong if the clock was set during the query.
    if (HasClockChangedSince(clockOffsetAtQuery)) continue;
    _nextQueryAt = CurrentClock().MonotonicSeconds() + HandleResponse(*query);
    const Until untilNextQuery{[this, clockOffsetAtQuery] {
      return CurrentClock().MonotonicSeconds() >= _nextQueryAt || HasClockChangedSince(clockOffsetAtQuery);
    }};
    co_yield untilNextQuery;
  }
}

int NtpProvider::HandleResponse(const Job<Duration>& query) {
  constexpr int FIRST_RECHECK_SECONDS = 2, NEXT_RECHECK_SECONDS = 8;
  int nextQueryDelay = GetDelaySeconds();
  try {
    const Duration measuredServerOffset = query.Result(),
                   steadyServerOffset = measuredServerOffset + ClockChangeSince(_referenceClockOffset);
    const auto agreesWithResponse = [&](Duration otherOffset) {
      return std::chrono::abs(steadyServerOffset - otherOffset) < MAX_OFFSET_DIFFERENCE;
    };
    const bool isOffsetExpected =
        _serverOffsets.empty() || (!_isAverageShiftUncertain && agreesWithResponse(_averageTimeShift));
    const auto lastRejectedOffset =
        std::exchange(_rejectedOffset, isOffsetExpected ? std::nullopt : std::optional(steadyServerOffset));
    if (isOffsetExpected) {
      AcceptServerOffset(steadyServerOffset);
    } else if (lastRejectedOffset && agreesWithResponse(*lastRejectedOffset)) {
      _rejectedOffset.reset();
      _serverOffsets.clear();
      AcceptServerOffset(*lastRejectedOffset);
      AcceptServerOffset(steadyServerOffset);
    } else {
      nextQueryDelay = lastRejectedOffset ? NEXT_RECHECK_SECONDS : FIRST_RECHECK_SECONDS;
    }
    _log->LogInfoFormat("Ntp offset is {0}, next delay {1} seconds.", DurationText(measuredServerOffset),
                        nextQueryDelay);
  } catch (const std::exception& error) {
    if (dynamic_cast<const SntpProtocolError*>(&error)) nextQueryDelay = MAX_POLL_INTERVAL_SECONDS;
    _log->LogWarningFormat("Ntp call exception with message {0}, next delay {1} seconds", error.what(), nextQueryDelay);
  }
  return nextQueryDelay;
}

// Corrects the network time if the phone's clock is ahead: then all fixes of the last minute seem to be more than 3 s
// old. Ignores fixes while the server's responses are reliable.
void NtpProvider::OnFix(const GnssData& fix) {
  constexpr double USUAL_FIX_AGE = 0.2, MAX_USUAL_FIX_AGE = 3, FIX_AGE_WINDOW = 60;  // seconds
  if (!fix.MetaInfo.Gga.FixTime || (!_serverOffsets.empty() && !_isAverageShiftUncertain)) return;
  const UtcTime arrivalTime = ToSteadyTime(fix.CreationTimeUtc) + _averageTimeShift;
  const double now = CurrentClock().MonotonicSeconds();
  _fixAges.emplace_back(now, SecondsBetween(FormFixTime(arrivalTime, *fix.MetaInfo.Gga.FixTime), arrivalTime));
  while (now - _fixAges.front().first > FIX_AGE_WINDOW) _fixAges.pop_front();
  const double minFixAge = std::ranges::min_element(_fixAges, {}, &std::pair<double, double>::second)->second;
  _timeShiftFromFixes =
      Milliseconds(minFixAge > MAX_USUAL_FIX_AGE ? std::llround((USUAL_FIX_AGE - minFixAge) * 1000) : 0);
}

void NtpProvider::AcceptServerOffset(Duration offset) {
  constexpr std::size_t MAX_OFFSET_COUNT = 10;
  _serverOffsets.push_back(offset);
  if (_serverOffsets.size() > MAX_OFFSET_COUNT) _serverOffsets.pop_front();
  const Duration offsetSum = std::accumulate(_serverOffsets.begin(), _serverOffsets.end(), Duration(0));
  const double sumMilliseconds = std::chrono::duration<double, std::milli>(offsetSum).count();
  _averageTimeShift = Milliseconds(std::llround(sumMilliseconds / static_cast<double>(_serverOffsets.size())));
  _isAverageShiftUncertain = false;
  _timeShiftFromFixes = {};
}

int NtpProvider::GetDelaySeconds() const {
  constexpr std::array QUERY_DELAYS{8, 8, 8, 16, 16, 16, 16, 32, 32, 32};
  return _serverOffsets.size() < QUERY_DELAYS.size() ? QUERY_DELAYS[_serverOffsets.size()] : MAX_POLL_INTERVAL_SECONDS;
}

}  // namespace plom
