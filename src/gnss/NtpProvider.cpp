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
constexpr Duration LARGEST_DIFFERENCE = std::chrono::milliseconds(500);  // between answers that agree

// How far the clock has been set since; what the system corrects in small steps is none.
Duration ChangeSince(Duration setting) {
  constexpr Duration SMALLEST = std::chrono::milliseconds(20);
  const Duration change = UtcMinusMonotonic() - setting;
  return std::chrono::abs(change) > SMALLEST ? change : Duration(0);
}

bool WasSetSince(Duration setting) { return ChangeSince(setting).count() != 0; }

}  // namespace

Duration UtcMinusMonotonic() {
  return CurrentClock().UtcNow().time_since_epoch() - SecondsToDuration(CurrentClock().MonotonicSeconds());
}

NtpProvider::NtpProvider() : _log(LogManager::GetLogger<NtpProvider>()), _setting(UtcMinusMonotonic()) {}

UtcTime NtpProvider::GetNetworkTime() const { return ToNetworkTime(CurrentClock().UtcNow()); }
UtcTime NtpProvider::ToNetworkTime(UtcTime date) const { return ToSteadyTime(date) + _averageTimeShift + _heardShift; }
UtcTime NtpProvider::ToSteadyTime(UtcTime date) const { return date - ChangeSince(_setting); }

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

void NtpProvider::OnPause(bool isPaused) {
  if (isPaused) {
    _settingAtPause = UtcMinusMonotonic();
    return;
  }
  const auto before = std::exchange(_settingAtPause, std::nullopt);
  const Duration change = before ? ChangeSince(*before) : Duration(0);
  if (change.count() == 0) return;
  _setting += change;
  _isMeanDoubtful = !_offsets.empty();
  _doubtful.reset();
  _ages.clear();
  _heardShift = {};
  _due = 0;
}

Routine NtpProvider::Measure() {
  const AppSettings& settings = AppSettings::Instance();
  while (true) {
    const Duration setting = UtcMinusMonotonic();
    const auto query = RunJob([host = settings.NetworkTimeHost, port = settings.NetworkTimePort] {
      return QueryClockOffset(host, static_cast<std::uint16_t>(port));
    });
    co_yield query;
    if (WasSetSince(setting)) continue;  // the answer mixes two times
    _due = CurrentClock().MonotonicSeconds() + Learn(*query);
    const Until next{[this, setting] { return CurrentClock().MonotonicSeconds() >= _due || WasSetSince(setting); }};
    co_yield next;
  }
}

int NtpProvider::Learn(const Job<Duration>& query) {
  constexpr int REPEAT_AFTER_SECONDS = 2, REPEAT_AGAIN_AFTER_SECONDS = 8;
  int delay = GetDelaySeconds();
  try {
    const Duration answer = query.Result(), offset = answer + ChangeSince(_setting);
    const auto agreesWith = [&](Duration other) { return std::chrono::abs(offset - other) < LARGEST_DIFFERENCE; };
    const bool isExpected = _offsets.empty() || (!_isMeanDoubtful && agreesWith(_averageTimeShift));
    const auto before = std::exchange(_doubtful, isExpected ? std::nullopt : std::optional(offset));
    if (isExpected) {
      AddToMean(offset);
    } else if (before && agreesWith(*before)) {
      _doubtful.reset();
      _offsets.clear();
      AddToMean(*before);
      AddToMean(offset);
    } else {
      delay = before ? REPEAT_AGAIN_AFTER_SECONDS : REPEAT_AFTER_SECONDS;
    }
    _log->LogInfoFormat("Ntp offset is {0}, next delay {1} seconds.", DurationText(answer), delay);
  } catch (const std::exception& error) {
    if (dynamic_cast<const SntpProtocolError*>(&error)) delay = MAX_POLL_INTERVAL_SECONDS;
    _log->LogWarningFormat("Ntp call exception with message {0}, next delay {1} seconds", error.what(), delay);
  }
  return delay;
}

// All fixes of a minute are older than any receiver makes them: then it is the clock.
void NtpProvider::OnFix(const GnssData& fix) {
  constexpr double USUAL_AGE = 0.2, LARGEST_AGE = 3, KEPT_FOR = 60;  // seconds
  if (!fix.MetaInfo.Gga.FixTime || (!_offsets.empty() && !_isMeanDoubtful)) return;
  const UtcTime arrival = ToSteadyTime(fix.CreationTimeUtc) + _averageTimeShift;
  const double now = CurrentClock().MonotonicSeconds();
  _ages.emplace_back(now, SecondsBetween(FormFixTime(arrival, *fix.MetaInfo.Gga.FixTime), arrival));
  while (now - _ages.front().first > KEPT_FOR) _ages.pop_front();
  const double age = std::ranges::min_element(_ages, {}, &std::pair<double, double>::second)->second;
  _heardShift = Milliseconds(age > LARGEST_AGE ? std::llround((USUAL_AGE - age) * 1000) : 0);
}

void NtpProvider::AddToMean(Duration offset) {
  constexpr std::size_t MOST = 10;
  _offsets.push_back(offset);
  if (_offsets.size() > MOST) _offsets.pop_front();
  const Duration sum = std::accumulate(_offsets.begin(), _offsets.end(), Duration(0));
  const double milliseconds = std::chrono::duration<double, std::milli>(sum).count();
  _averageTimeShift = Milliseconds(std::llround(milliseconds / static_cast<double>(_offsets.size())));
  _isMeanDoubtful = false;
  _heardShift = {};
}

int NtpProvider::GetDelaySeconds() const {
  constexpr std::array DELAYS{8, 8, 8, 16, 16, 16, 16, 32, 32, 32};
  return _offsets.size() < DELAYS.size() ? DELAYS[_offsets.size()] : MAX_POLL_INTERVAL_SECONDS;
}

}  // namespace plom
