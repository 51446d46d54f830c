// Simulates how a receiver measures the true walk: with noise, a delay, a rate and interruptions.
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
  GeoCoordinate Location;  // the altitude is above the ellipsoid. Ignore it if the receiver has no heights
  UtcTime Time;
};

class SensorModel {
 public:
  struct Traits {
    double NoiseMetres = 4;
    double DelaySeconds = 0.5;
    double ReadingsPerSecond = 1;
    bool HasHeights = true;
    bool HoldsAtRest = false;  // while the receiver does not move, its position stays exactly the same
    bool IsOff = false;        // for example, because it is at the office
  };
  // Returns the antenna's position relative to the phone, in metres: x is right, y is up, z is forward.
  using Antenna = std::function<Vector3()>;

  // The command, such as "gnss", names the sensor. The scenario's "silence" lines with this name interrupt it.
  SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
              Traits traits, Antenna antenna = {});
  // Reads noise, delay, rate and further traits from a line. `first` is the index of the first of these arguments.
  static Traits ReadTraits(const FileLine& line, std::size_t first);

  bool HasHeights() const { return _traits.HasHeights; }
  double NoiseMetres() const { return std::max(_traits.NoiseMetres, _walk->MinimumNoiseMetres); }
  bool IsOff() const;  // no connection is possible

  // Returns the last measurement that has arrived, of any age.
  std::optional<Measurement> Newest() const;
  // Returns the measurements that have arrived since the last call of this method or SkipToNow(), oldest first.
  std::vector<Measurement> TakeNew();
  void SkipToNow() { _lastTakenIndex = LastArrivedIndex(); }

 private:
  struct Interruption {
    double StartSeconds, EndSeconds;  // of the walk
    bool IsOff;
  };
  std::int64_t LastArrivedIndex() const;  // of the newest measurement. 0 is at the walk's start, negative: none yet
  std::optional<Interruption> InterruptionAt(double seconds) const;
  bool IsPositionHeld(const TruePose& pose, double ago) const;
  Measurement MeasurementAt(std::int64_t index) const;
  TruePose PoseAgo(double seconds) const;

  const std::shared_ptr<const SimulatedWalk> _walk;
  const Traits _traits;
  const Antenna _antenna;
  const bool _isInPhone;
  const std::uint64_t _seed;
  std::vector<Interruption> _interruptions;
  std::int64_t _lastTakenIndex = -1;
};

// Returns smooth noise with mean 0 and standard deviation 1. It is the same for the same seed and time.
double SmoothNoise(std::uint64_t seed, double seconds);

}  // namespace plom
