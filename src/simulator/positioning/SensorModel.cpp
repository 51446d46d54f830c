/*
 * Computes measurements on demand from the walk's history instead of storing them. Measurement
 * number i is taken i / ReadingsPerSecond seconds after the walk's start and arrives DelaySeconds
 * later. LastArrivedIndex() turns the walk's clock into such a number, InterruptionAt() rules out
 * the silent ones, and MeasurementAt() adds noise to the true position at that time.
 * NewestMeasurement() looks backwards and changes nothing, while TakeNewMeasurements() moves
 * _lastTakenIndex forwards.
 */
#include "SensorModel.h"

#include <cmath>
#include <numbers>

#include "GpsUtils.h"
#include "PhoneClock.h"

namespace plom {
namespace {

// Returns a pseudo-random number from 0 to 1, evenly distributed.
double UniformRandom(std::uint64_t value) {
  value += 0x9e3779b97f4a7c15;
  value = (value ^ (value >> 30)) * 0xbf58476d1ce4e5b9;
  value = (value ^ (value >> 27)) * 0x94d049bb133111eb;
  // Keeps the upper 53 bits, as many as a double holds exactly, and divides by 2 to the power of
  // 53. The result can be 0 but stays below 1.
  return static_cast<double>((value ^ (value >> 31)) >> 11) / 9007199254740992.0;
}

// Returns approximately normal noise with a standard deviation of 1.
double NormalNoise(std::uint64_t seed, std::int64_t step) {
  // A uniform number from 0 to 1 has mean 1/2 and variance 1/12. Twelve of them have mean 6 and
  // variance 1, so a sum that starts at -6 has mean 0 and cannot leave the range from -6 to 6.
  // Each step uses its own twelve inputs: step 3 adds 36 to 47 to the seed's part, and step 4 goes
  // on at 48.
  constexpr std::uint64_t RANDOM_NUMBER_COUNT = 12;
  double sum = -6;
  for (std::uint64_t i = 0; i < RANDOM_NUMBER_COUNT; ++i)
    sum += UniformRandom(seed * 7919 + static_cast<std::uint64_t>(step) * RANDOM_NUMBER_COUNT + i);
  return sum;
}

// Returns a time for SmoothNoise() that depends only on the position, so that the noise at a place never changes.
double NoiseTimeAt(const TruePose& pose) {
  // Positions are rounded to whole metres, so tiny movements keep the same noise. For x = 12.3 and
  // z = -4.8, the time is 1000 + 17 * 12 - 31 * 5 = 1049.
  return 1000 + 17 * std::round(pose.Position.x) + 31 * std::round(pose.Position.z);
}

}  // namespace

double SmoothNoise(std::uint64_t seed, double seconds) {
  constexpr double NOISE_STEP_SECONDS = 5;
  // Second 12 is step 2.4: the blend lies between the random values of steps 2 and 3, at an angle
  // of 0.4 * 90 = 36 degrees. The weights are about 0.81 and 0.59, and their squares add up to 1.
  const double elapsedSteps = seconds / NOISE_STEP_SECONDS;
  const auto wholeSteps = static_cast<std::int64_t>(std::floor(elapsedSteps));
  // Blends two random values by sine and cosine, so that the standard deviation stays the same between them.
  const double blendAngle = (elapsedSteps - std::floor(elapsedSteps)) * std::numbers::pi / 2;
  return std::cos(blendAngle) * NormalNoise(seed, wholeSteps) +
         std::sin(blendAngle) * NormalNoise(seed, wholeSteps + 1);
}

// The seed comes from the command alone, so sensors with the same command share their noise.
SensorModel::SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
                         Traits traits, AntennaOffset antennaOffset)
    : _walk(std::move(walk)),
      _traits(traits),
      _antennaOffset(std::move(antennaOffset)),
      _isSensorInPhone(command == "location"),
      _noiseSeed(std::hash<std::string_view>()(command)) {
  static const std::vector<std::string> SENSOR_COMMANDS{"location", "gnss", "extras", "direct", "accessory"};
  for (const FileLine& line : scenario.FindLines("silence")) {
    if (line.ChoiceArgument(0, SENSOR_COMMANDS) != command) continue;
    const double startSeconds = line.NumberArgument(1, "the second it starts"),
                 endSeconds = line.NumberArgument(2, "the second it ends");
    if (endSeconds <= startSeconds) line.ThrowError("expected the end after the start.");
    _interruptions.push_back(
        {startSeconds, endSeconds, line.ArgumentCount() > 3 && line.ChoiceArgument(3, {"off"}) == "off"});
  }
}

// The defaults here apply to a line that leaves out delay or rate, and differ from those in
// Traits. A line with only a noise of 3 gives 0.2 seconds and 5 positions per second.
SensorModel::Traits SensorModel::ReadTraits(const FileLine& line, std::size_t firstArgument) {
  constexpr double DEFAULT_DELAY_SECONDS = 0.2, DEFAULT_READINGS_PER_SECOND = 5;
  Traits traits{line.NumberArgument(firstArgument, "metres of noise"),
                line.NumberArgumentOr(firstArgument + 1, DEFAULT_DELAY_SECONDS, "seconds of delay"),
                line.NumberArgumentOr(firstArgument + 2, DEFAULT_READINGS_PER_SECOND, "positions per second")};
  if (traits.NoiseMetres < 0 || traits.DelaySeconds < 0 || traits.ReadingsPerSecond <= 0)
    line.ThrowError("noise and delay cannot be negative, and the rate must be above 0.");
  for (std::size_t i = firstArgument + 3; i < line.ArgumentCount(); ++i) {
    const std::string trait = line.ChoiceArgument(i, {"no-heights", "holds", "off"});
    // Each word can only switch its own trait, so the words may come in any order and may be
    // repeated.
    traits.HoldsPositionAtRest |= trait == "holds";
    traits.HasHeights &= trait != "no-heights";
    traits.IsSensorOff |= trait == "off";
  }
  if (!traits.HasHeights && line.Command() != "gnss")
    line.ThrowError("only receivers of the kind gnss can be without heights.");
  return traits;
}

std::optional<SensorModel::Interruption> SensorModel::InterruptionAt(double walkSeconds) const {
  // A covered sky counts as an interruption that began when the cover did and lasts until the time
  // asked about.
  if (const auto skyCoveredSince = _walk->SkyCoveredSince(walkSeconds))
    return Interruption{*skyCoveredSince, walkSeconds, false};
  // The start belongs to the interruption, the end does not. If several overlap, the first one in
  // the scenario is returned.
  const auto interruption = std::find_if(_interruptions.begin(), _interruptions.end(), [&](const Interruption& s) {
    return s.StartSeconds <= walkSeconds && walkSeconds < s.EndSeconds;
  });
  return interruption == _interruptions.end() ? std::nullopt : std::optional(*interruption);
}

bool SensorModel::IsSensorOff() const {
  const auto interruption = InterruptionAt(_walk->ElapsedSeconds());
  return _traits.IsSensorOff || (interruption && interruption->IsSensorOff);
}

std::int64_t SensorModel::LastArrivedIndex() const {
  constexpr double ROUNDING_ERROR = 1e-6;  // of the clock: its sum of frame times may be slightly too small
  // After 2 seconds, with a delay of 0.2 and a rate of 5, this is 1.8 * 5 = 9. Without the small
  // addition, a sum of 8.9999999 would be rounded down to 8, and the measurement would come a
  // frame late.
  return static_cast<std::int64_t>(
      std::floor((_walk->ElapsedSeconds() - _traits.DelaySeconds) * _traits.ReadingsPerSecond + ROUNDING_ERROR));
}

std::optional<Measurement> SensorModel::NewestMeasurement() const {
  std::int64_t measurementIndex = LastArrivedIndex();
  // Jumps to the last measurement before the interruption, then checks again, since that one may
  // fall into another interruption. At 5 per second, an interruption from second 10 leads from
  // index 60 to ceil(50) - 1 = 49, taken at 9.8 seconds.
  while (measurementIndex >= 0)
    if (const auto interruption = InterruptionAt(static_cast<double>(measurementIndex) / _traits.ReadingsPerSecond))
      measurementIndex =
          static_cast<std::int64_t>(std::ceil(interruption->StartSeconds * _traits.ReadingsPerSecond)) - 1;
    else
      return MeasurementAt(measurementIndex);
  return {};
}

std::vector<Measurement> SensorModel::TakeNewMeasurements() {
  std::vector<Measurement> measurements;
  const std::int64_t lastArrivedIndex = LastArrivedIndex();
  // The index advances even for silent measurements, so they are lost and do not arrive after the
  // interruption.
  while (_lastTakenIndex < lastArrivedIndex)
    if (!InterruptionAt(static_cast<double>(++_lastTakenIndex) / _traits.ReadingsPerSecond))
      measurements.push_back(MeasurementAt(_lastTakenIndex));
  return measurements;
}

TruePose SensorModel::SensorPoseSecondsAgo(double seconds) const {
  return _isSensorInPhone ? _walk->PoseSecondsAgo(seconds) : _walk->ReceiversPoseSecondsAgo(seconds);
}

bool SensorModel::IsPositionHeld(const TruePose& pose, double secondsAgo) const {
  constexpr float MAX_REST_SPEED = 0.05f;  // metres per second
  // The distance covered within one second equals the speed in metres per second, so it can be
  // compared directly.
  return _traits.HoldsPositionAtRest &&
         glm::distance(SensorPoseSecondsAgo(secondsAgo + 1).Position, pose.Position) < MAX_REST_SPEED;
}

Measurement SensorModel::MeasurementAt(std::int64_t measurementIndex) const {
  constexpr double VERTICAL_NOISE_RATIO = 1.5;
  const double walkSeconds = static_cast<double>(measurementIndex) / _traits.ReadingsPerSecond;
  const double secondsAgo = _walk->ElapsedSeconds() - walkSeconds;
  const TruePose sensorPose = SensorPoseSecondsAgo(secondsAgo);
  Vector3 measuredPosition = sensorPose.Position;
  // The offset turns with the heading only; the pose's pitch and roll are not applied here.
  if (_antennaOffset) measuredPosition += FromEuler({0, sensorPose.HeadingDegrees, 0}) * _antennaOffset();
  // The horizontal noise is split over two axes: 4 metres give 2.83 on each, and together
  // sqrt(2.83² + 2.83²) = 4 again. A held position takes its noise from the place instead of the
  // time, so it stays still.
  const double noisePerAxis = NoiseMetres() / std::numbers::sqrt2,
               noiseTime = IsPositionHeld(sensorPose, secondsAgo) ? NoiseTimeAt(sensorPose) : walkSeconds;
  // Each axis has its own seed. With a shared one, the errors would all point along one line.
  measuredPosition.x += static_cast<float>(noisePerAxis * SmoothNoise(_noiseSeed, noiseTime));
  measuredPosition.z += static_cast<float>(noisePerAxis * SmoothNoise(_noiseSeed + 1, noiseTime));
  measuredPosition.y +=
      static_cast<float>(NoiseMetres() * VERTICAL_NOISE_RATIO * SmoothNoise(_noiseSeed + 2, noiseTime));
  // The time is when the position was measured, not when it arrived.
  return {_walk->ToGeo(measuredPosition), AddSeconds(TrueClock().UtcNow(), -secondsAgo)};
}

}  // namespace plom
