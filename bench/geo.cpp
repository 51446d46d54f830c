// Converts geographic coordinates to east, north and up. Compares this with an independent library.
#include <benchmark/benchmark.h>

#include <GeographicLib/Geocentric.hpp>
#include <GeographicLib/LocalCartesian.hpp>

#include "GpsUtils.h"

namespace {

// Both benchmarks convert a point that starts at the origin of the frame and moves north by 1e-9
// degrees, about 0.1 mm, in each iteration. The input therefore changes each time, and the
// compiler cannot compute one result in advance and use it for all iterations.
constexpr double LATITUDE = 51.5, LONGITUDE = -0.12, HEIGHT = 20;

void ToEnu(benchmark::State& state) {
  const plom::EnuFrame enuFrame(LATITUDE, LONGITUDE, HEIGHT);
  double latitudeOffset = 0;
  for (auto _ : state) {
    latitudeOffset += 1e-9;
    benchmark::DoNotOptimize(enuFrame.FromGeodetic(LATITUDE + latitudeOffset, LONGITUDE, HEIGHT));
  }
}
BENCHMARK(ToEnu);

void ToEnuByLibrary(benchmark::State& state) {
  const GeographicLib::LocalCartesian enuFrame(LATITUDE, LONGITUDE, HEIGHT);
  double latitudeOffset = 0, east, north, up;
  for (auto _ : state) {
    latitudeOffset += 1e-9;
    enuFrame.Forward(LATITUDE + latitudeOffset, LONGITUDE, HEIGHT, east, north, up);
    benchmark::DoNotOptimize(east);
  }
}
BENCHMARK(ToEnuByLibrary);

}  // namespace
