#include "SensorModel.h"

#include <cmath>
#include <numbers>

#include "GpsUtils.h"
#include "PhoneClock.h"

namespace plom {
namespace {

// Evenly spread over 0 to 1.
double Scatter(std::uint64_t value) {
  value += 0x9e3779b97f4a7c15;
  value = (value ^ (value >> 30)) * 0xbf58476d1ce4e5b9;
  value = (value ^ (value >> 27)) * 0x94d049bb133111eb;
  return static_cast<double>((value ^ (value >> 31)) >> 11) / 9007199254740992.0;
}

// About normal, with a standard deviation of 1.
double NoiseAt(std::uint64_t seed, std::int64_t step) {
  constexpr std::uint64_t TERMS = 12;
  double sum = -6;
  for (std::uint64_t i = 0; i < TERMS; ++i) sum += Scatter(seed * 7919 + static_cast<std::uint64_t>(step) * TERMS + i);
  return sum;
}

// At one place always the same one, so that the noise there stands still.
double MomentOf(const TruePose& pose) {
  return 1000 + 17 * std::round(pose.Position.x) + 31 * std::round(pose.Position.z);
}

}  // namespace

double SmoothNoise(std::uint64_t seed, double seconds) {
  constexpr double STEP_SECONDS = 5;
  const double steps = seconds / STEP_SECONDS;
  const auto step = static_cast<std::int64_t>(std::floor(steps));
  const double angle = (steps - std::floor(steps)) * std::numbers::pi / 2;  // keeps the deviation between the steps
  return std::cos(angle) * NoiseAt(seed, step) + std::sin(angle) * NoiseAt(seed, step + 1);
}

SensorModel::SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
                         Traits traits, Antenna antenna)
    : _walk(std::move(walk)),
      _traits(traits),
      _antenna(std::move(antenna)),
      _isInPhone(command == "location"),
      _seed(std::hash<std::string_view>()(command)) {
  static const std::vector<std::string> SENSORS{"location", "gnss", "extras", "direct", "accessory"};
  for (const FileLine& line : scenario.Lines("silence")) {
    if (line.OneOf(0, SENSORS) != command) continue;
    const double from = line.Number(1, "the second it starts"), to = line.Number(2, "the second it ends");
    if (to <= from) line.Fail("expected the end after the start.");
    _silences.push_back({from, to, line.Count() > 3 && line.OneOf(3, {"off"}) == "off"});
  }
}

SensorModel::Traits SensorModel::ReadTraits(const FileLine& line, std::size_t first) {
  constexpr double USUAL_DELAY = 0.2, USUAL_BEAT = 5;
  Traits traits{line.Number(first, "metres of noise"), line.NumberOr(first + 1, USUAL_DELAY, "seconds of delay"),
                line.NumberOr(first + 2, USUAL_BEAT, "positions a second")};
  if (traits.NoiseMetres < 0 || traits.DelaySeconds < 0 || traits.ReadingsPerSecond <= 0)
    line.Fail("noise and delay cannot be negative, and there must be some positions a second.");
  for (std::size_t i = first + 3; i < line.Count(); ++i) {
    const std::string trait = line.OneOf(i, {"no-heights", "holds", "off"});
    traits.HoldsAtRest |= trait == "holds";
    traits.HasHeights &= trait != "no-heights";
    traits.IsOff |= trait == "off";
  }
  if (!traits.HasHeights && line.Command() != "gnss")
    line.Fail("only receivers of the kind gnss can be without heights.");
  return traits;
}

std::optional<SensorModel::Silence> SensorModel::SilenceAt(double seconds) const {
  if (const auto since = _walk->SkyCoveredSince(seconds)) return Silence{*since, seconds, false};
  const auto silence = std::find_if(_silences.begin(), _silences.end(),
                                    [&](const Silence& s) { return s.From <= seconds && seconds < s.To; });
  return silence == _silences.end() ? std::nullopt : std::optional(*silence);
}

bool SensorModel::IsOff() const {
  const auto silence = SilenceAt(_walk->ElapsedSeconds());
  return _traits.IsOff || (silence && silence->IsOff);
}

std::int64_t SensorModel::LastArrived() const {
  constexpr double ROUNDING = 1e-6;  // the clock's sums may fall just short of the beat
  return static_cast<std::int64_t>(
      std::floor((_walk->ElapsedSeconds() - _traits.DelaySeconds) * _traits.ReadingsPerSecond + ROUNDING));
}

std::optional<Measurement> SensorModel::Newest() const {
  std::int64_t count = LastArrived();
  while (count >= 0)
    if (const auto silence = SilenceAt(static_cast<double>(count) / _traits.ReadingsPerSecond))
      count = static_cast<std::int64_t>(std::ceil(silence->From * _traits.ReadingsPerSecond)) - 1;
    else
      return Measure(count);
  return {};
}

std::vector<Measurement> SensorModel::TakeNew() {
  std::vector<Measurement> measurements;
  const std::int64_t last = LastArrived();
  while (_taken < last)
    if (!SilenceAt(static_cast<double>(++_taken) / _traits.ReadingsPerSecond)) measurements.push_back(Measure(_taken));
  return measurements;
}

TruePose SensorModel::PoseAgo(double seconds) const {
  return _isInPhone ? _walk->Ago(seconds) : _walk->ReceiversAgo(seconds);
}

bool SensorModel::IsHeld(const TruePose& pose, double ago) const {
  constexpr float AT_REST = 0.05f;  // metres a second
  return _traits.HoldsAtRest && glm::distance(PoseAgo(ago + 1).Position, pose.Position) < AT_REST;
}

Measurement SensorModel::Measure(std::int64_t count) const {
  constexpr double VERTICAL_SHARE = 1.5;
  const double seconds = static_cast<double>(count) / _traits.ReadingsPerSecond;
  const double ago = _walk->ElapsedSeconds() - seconds;
  const TruePose pose = PoseAgo(ago);
  Vector3 position = pose.Position;
  if (_antenna) position += FromEuler({0, pose.HeadingDegrees, 0}) * _antenna();
  const double perAxis = NoiseMetres() / std::numbers::sqrt2, moment = IsHeld(pose, ago) ? MomentOf(pose) : seconds;
  position.x += static_cast<float>(perAxis * SmoothNoise(_seed, moment));
  position.z += static_cast<float>(perAxis * SmoothNoise(_seed + 1, moment));
  position.y += static_cast<float>(NoiseMetres() * VERTICAL_SHARE * SmoothNoise(_seed + 2, moment));
  return {_walk->ToGeo(position), AddSeconds(TrueClock().UtcNow(), -ago)};
}

}  // namespace plom
