// What a receiver makes of the one true walk: its noise, delay, beat and silences.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "DateTime.h"
#include "SimulatedWalk.h"

namespace plom {

struct Measurement {
  GeoCoordinate Place;  // with metres above the ellipsoid
  UtcTime Time;
};

class SensorModel {
 public:
  struct Traits {
    double NoiseMetres = 4;
    double DelaySeconds = 0.5;
    double PerSecond = 1;
  };

  // The scenario's silences for the command that describes the sensor.
  SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
              Traits traits);
  // Noise, delay and beat from a line, starting with the given argument.
  static Traits ReadTraits(const FileLine& line, std::size_t first);

  double NoiseMetres() const { return _traits.NoiseMetres; }
  bool IsOff() const;  // it cannot even be connected to

  // The last one that has arrived, however old.
  std::optional<Measurement> Newest() const;
  // Those that have arrived since the last call or SkipToNow, oldest first.
  std::vector<Measurement> TakeNew();
  void SkipToNow() { _taken = LastArrived(); }

 private:
  struct Silence {
    double From, To;  // seconds of the walk
    bool IsOff;
  };
  std::int64_t LastArrived() const;  // counted from the walk's start; negative before the first
  const Silence* SilenceAt(double seconds) const;
  Measurement Measure(std::int64_t count) const;

  const std::shared_ptr<const SimulatedWalk> _walk;
  const Traits _traits;
  const std::uint64_t _seed;
  std::vector<Silence> _silences;
  std::int64_t _taken = -1;
};

// A number that wanders about 0 with a standard deviation of 1, the same for the same time.
double SmoothNoise(std::uint64_t seed, double seconds);

}  // namespace plom
