#include "NtpProvider.h"

#include <array>
#include <cmath>

#include "AppSettings.h"
#include "Clock.h"
#include "ErrorReason.h"
#include "LogManager.h"
#include "Task.h"

namespace plom {
namespace {

constexpr int MAX_POLL_INTERVAL_SECONDS = 60;

// "-1.02:00:01.5000000", days and fraction only when there are some.
std::string DurationText(Duration duration) {
  constexpr std::int64_t TENTH_MICROSECONDS = 10;
  const auto days = std::chrono::floor<std::chrono::days>(std::chrono::abs(duration));
  const std::chrono::hh_mm_ss parts(std::chrono::abs(duration) - days);
  std::string text = duration.count() < 0 ? "-" : "";
  if (days.count() > 0) text += Format("{0}.", days.count());
  text += Format("{0:D2}:{1:D2}:{2:D2}", parts.hours().count(), parts.minutes().count(), parts.seconds().count());
  const std::int64_t fraction = parts.subseconds().count() * TENTH_MICROSECONDS;
  return fraction == 0 ? text : text + Format(".{0:D7}", fraction);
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
    const auto query = RunJob([host = settings.NetworkTimeHost, port = settings.NetworkTimePort] {
      return QueryClockOffset(host, static_cast<std::uint16_t>(port));
    });
    co_yield query;
    co_yield Seconds{static_cast<double>(Learn(*query))};
  }
}

int NtpProvider::Learn(const Job<Duration>& query) {
  int delay = GetDelaySeconds();
  try {
    const Duration offset = query.Result();
    const double average = static_cast<double>(_averageTimeShift.count());
    const double milliseconds = std::chrono::duration<double, std::milli>(offset).count();
    ++_calculatedShiftsNumber;
    _averageTimeShift =
        std::chrono::milliseconds(std::llround(average + (milliseconds - average) / _calculatedShiftsNumber));
    _log->LogInfoFormat("Ntp offset is {0}, next delay {1} seconds.", DurationText(offset), delay);
  } catch (const std::exception& error) {
    if (dynamic_cast<const SntpProtocolError*>(&error)) delay = MAX_POLL_INTERVAL_SECONDS;
    _log->LogWarningFormat("Ntp call exception with message {0}, next delay {1} seconds", error.what(), delay);
  }
  return delay;
}

int NtpProvider::GetDelaySeconds() const {
  constexpr std::array DELAYS{8, 8, 8, 16, 16, 16, 16, 32, 32, 32};
  const auto index = static_cast<std::size_t>(_calculatedShiftsNumber);
  return index < DELAYS.size() ? DELAYS[index] : MAX_POLL_INTERVAL_SECONDS;
}

}  // namespace plom
