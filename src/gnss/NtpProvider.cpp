#include "NtpProvider.h"

#include <array>
#include <cmath>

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
constexpr int REPEAT_AFTER_SECONDS = 8;
constexpr Duration LARGEST_DIFFERENCE = std::chrono::milliseconds(500);

// Changes only when the phone's clock is set, or has gone on while the phone slept.
Duration ClockSetting() {
  return CurrentClock().UtcNow().time_since_epoch() - SecondsToDuration(CurrentClock().MonotonicSeconds());
}

}  // namespace

NtpProvider::NtpProvider() : _log(LogManager::GetLogger<NtpProvider>()) {}

UtcTime NtpProvider::GetNetworkTime() const { return ToNetworkTime(CurrentClock().UtcNow()); }

void NtpProvider::OnFirstFrame() {
  _log->LogInfo("Start is called");
  auto measuring = AsTask(Measure());
  measuring.ContinueWith([this](const Task<>& task) {
    if (task.IsFaulted())
      _log->LogErrorFormat("Failed to calculate time shift, previous value {0} will be used, reason {1}",
                           DurationText(_averageTimeShift), MessageOf(task.Exception()));
  });
  RunCoroutine(measuring, *this);
}

Routine NtpProvider::Measure() {
  const AppSettings& settings = AppSettings::Instance();
  while (true) {
    const Duration setting = ClockSetting();
    const auto query = RunJob([host = settings.NetworkTimeHost, port = settings.NetworkTimePort] {
      return QueryClockOffset(host, static_cast<std::uint16_t>(port));
    });
    co_yield query;
    const double due = CurrentClock().MonotonicSeconds() + Learn(*query);
    const Until next{[=] {
      return CurrentClock().MonotonicSeconds() >= due ||
             std::chrono::abs(ClockSetting() - setting) >= LARGEST_DIFFERENCE;
    }};
    co_yield next;
  }
}

int NtpProvider::Learn(const Job<Duration>& query) {
  int delay = GetDelaySeconds();
  try {
    const Duration offset = query.Result();
    const bool isFar =
        _calculatedShiftsNumber > 0 && std::chrono::abs(offset - _averageTimeShift) >= LARGEST_DIFFERENCE;
    const auto before = std::exchange(_doubtful, isFar ? std::optional(offset) : std::nullopt);
    if (!isFar) {
      AddToMean(offset);
    } else if (before && std::chrono::abs(offset - *before) < LARGEST_DIFFERENCE) {  // the phone's clock was set
      _doubtful.reset();
      _calculatedShiftsNumber = 0;
      AddToMean(*before);
      AddToMean(offset);
    } else {
      delay = REPEAT_AFTER_SECONDS;
    }
    _log->LogInfoFormat("Ntp offset is {0}, next delay {1} seconds.", DurationText(offset), delay);
  } catch (const std::exception& error) {
    if (dynamic_cast<const SntpProtocolError*>(&error)) delay = MAX_POLL_INTERVAL_SECONDS;
    _log->LogWarningFormat("Ntp call exception with message {0}, next delay {1} seconds", error.what(), delay);
  }
  return delay;
}

// All fixes of a minute are older than any receiver makes them: then it is the clock.
void NtpProvider::HearFix(const GnssData& fix) {
  constexpr double USUAL_AGE = 0.2, LARGEST_AGE = 3, KEPT_FOR = 60;  // seconds
  if (!fix.MetaInfo.Gga.FixTime || _calculatedShiftsNumber > 0) return;
  const UtcTime arrival = fix.CreationTimeUtc;
  _ages.emplace_back(arrival, SecondsBetween(FormFixTime(arrival, *fix.MetaInfo.Gga.FixTime), arrival));
  while (std::abs(SecondsBetween(_ages.front().first, arrival)) > KEPT_FOR) _ages.pop_front();
  const double age = std::ranges::min_element(_ages, {}, &std::pair<UtcTime, double>::second)->second;
  _averageTimeShift = std::chrono::milliseconds(age > LARGEST_AGE ? std::llround((USUAL_AGE - age) * 1000) : 0);
}

void NtpProvider::AddToMean(Duration offset) {
  const double average = static_cast<double>(_averageTimeShift.count());
  const double milliseconds = std::chrono::duration<double, std::milli>(offset).count();
  ++_calculatedShiftsNumber;
  _averageTimeShift =
      std::chrono::milliseconds(std::llround(average + (milliseconds - average) / _calculatedShiftsNumber));
}

int NtpProvider::GetDelaySeconds() const {
  constexpr std::array DELAYS{8, 8, 8, 16, 16, 16, 16, 32, 32, 32};
  const auto index = static_cast<std::size_t>(_calculatedShiftsNumber);
  return index < DELAYS.size() ? DELAYS[index] : MAX_POLL_INTERVAL_SECONDS;
}

}  // namespace plom
