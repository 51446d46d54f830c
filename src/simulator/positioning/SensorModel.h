// What a receiver makes of the one true walk: its noise, delay, beat and silences.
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
  GeoCoordinate Place;  // with metres above the ellipsoid, unless the receiver tells none
  UtcTime Time;
};

class SensorModel {
 public:
  struct Traits {
    double NoiseMetres = 4;
    double DelaySeconds = 0.5;
    double ReadingsPerSecond = 1;
    bool HasHeights = true;
    bool HoldsAtRest = false;  // the place of one that does not move stands still
    bool IsOff = false;        // as one that lies at the office
  };
  // Where it sits: metres from the phone, x right, y up, z ahead.
  using Antenna = std::function<Vector3()>;

  // The scenario's silences for the command that describes the sensor.
  SensorModel(std::shared_ptr<const SimulatedWalk> walk, const Scenario& scenario, std::string_view command,
              Traits traits, Antenna antenna = {});
  // Noise, delay and beat from a line, starting with the given argument.
  static Traits ReadTraits(const FileLine& line, std::size_t first);

  bool HasHeights() const { return _traits.HasHeights; }
  double NoiseMetres() const { return std::max(_traits.NoiseMetres, _walk->MinimumNoiseMetres); }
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
  std::optional<Silence> SilenceAt(double seconds) const;
  bool IsHeld(const TruePose& pose, double ago) const;
  Measurement Measure(std::int64_t count) const;
  TruePose PoseAgo(double seconds) const;

  const std::shared_ptr<const SimulatedWalk> _walk;
  const Traits _traits;
  const Antenna _antenna;
  const bool _isInPhone;
  const std::uint64_t _seed;
  std::vector<Silence> _silences;
  std::int64_t _taken = -1;
};

// A number that wanders about 0 with a standard deviation of 1, the same for the same time.
double SmoothNoise(std::uint64_t seed, double seconds);

}  // namespace plom
