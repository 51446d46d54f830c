// Simulates how a receiver or the phone's location service measures the true walk: with noise, a delay, a rate and
// interruptions.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "DateTime.h"
#include "SimulatedWalk.h"

namespace plom {

struct Measurement {
  GeoCoordinate Location;  // the altitude is above the ellipsoid, and meaningless if HasHeights() is false
  UtcTime Time;
};

class SensorModel {
 public:
  struct Traits {
    double NoiseMetres = 4;
    double DelaySeconds = 0.5;
    double ReadingsPerSecond = 1;
    bool HasHeights = true;
    bool HoldsPositionAtRest = false;  // while the receiver does not move, its position stays exactly the same
    bool IsSensorOff = false;          // no connection is possible, for example because the receiver is at the office
  };
  // A function that returns the antenna's position relative to the phone, in metres: x is right, y is up, z is forward.
  using AntennaOffset = std::function<Vector3()>;

  // `command` is the command of the sensor's line in the scenario, such as "gnss". A line "silence gnss" interrupts all
  // sensors with this command.
  SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
              Traits traits, AntennaOffset antennaOffset = {});
  // Reads noise, delay, rate and further traits from a line. firstArgument is the index of the noise.
  static Traits ReadTraits(const FileLine& line, std::size_t firstArgument);

  bool HasHeights() const { return _traits.HasHeights; }
  double NoiseMetres() const { return std::max(_traits.NoiseMetres, _walk->MinimumNoiseMetres); }
  bool IsSensorOff() const;  // no connection is possible

  // Returns the newest measurement that has arrived, however old, or std::nullopt.
  std::optional<Measurement> NewestMeasurement() const;
  // Returns the measurements that have arrived since the last call of this method or SkipArrivedMeasurements(), oldest
  // first.
  std::vector<Measurement> TakeNewMeasurements();
  void SkipArrivedMeasurements() { _lastTakenIndex = LastArrivedIndex(); }

 private:
  struct Interruption {
    double StartSeconds, EndSeconds;  // since the walk's start
    bool IsSensorOff;
  };
  // Returns the index of the newest measurement that has arrived, or would have arrived without an interruption. Index
  // 0 is the measurement at the walk's start. The result is negative before this measurement arrives.
  std::int64_t LastArrivedIndex() const;
  std::optional<Interruption> InterruptionAt(double walkSeconds) const;
  bool IsPositionHeld(const TruePose& pose, double secondsAgo) const;
  Measurement MeasurementAt(std::int64_t measurementIndex) const;
  TruePose SensorPoseSecondsAgo(double seconds) const;

  const std::shared_ptr<const SimulatedWalk> _walk;
  const Traits _traits;
  const AntennaOffset _antennaOffset;
  const bool _isSensorInPhone;
  const std::uint64_t _noiseSeed;
  std::vector<Interruption> _interruptions;
  std::int64_t _lastTakenIndex = -1;
};

// Returns smooth noise with mean 0 and standard deviation 1. It is the same for the same seed and time.
double SmoothNoise(std::uint64_t seed, double seconds);

}  // namespace plom
