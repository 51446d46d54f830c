#include "SiteGround.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace plom {

void SiteGround::Read(const FileLine& line) {
  if (line.Command() == "slope") {
    _riseEast = line.Number(0, "the rise to the east");
    _riseNorth = line.Number(1, "the rise to the north");
  } else if (line.Command() == "hill") {
    _hills.push_back({line.Number(0, "metres east"), line.Number(1, "metres north"), line.Number(2, "a radius"),
                      line.Number(3, "a height")});
    if (_hills.back().Radius <= 0) line.Fail("expected a radius above 0.");
  }
}

double SiteGround::SlopeAt(double east, double north) const {
  constexpr double MAX_SLOPE_DISTANCE = 1000;  // metres; beyond, the height stays the same
  return _riseEast * std::clamp(east, -MAX_SLOPE_DISTANCE, MAX_SLOPE_DISTANCE) +
         _riseNorth * std::clamp(north, -MAX_SLOPE_DISTANCE, MAX_SLOPE_DISTANCE);
}

// Returns the height of all hills at a position. A hill is level at its top and its edge, and steepest halfway.
double SiteGround::HillsAt(double east, double north) const {
  double height = 0;
  for (const Hill& hill : _hills) {
    const double ratio = std::hypot(east - hill.East, north - hill.North) / hill.Radius;
    if (ratio < 1) height += hill.Height * (1 + std::cos(std::numbers::pi * ratio)) / 2;
  }
  return height;
}

}  // namespace plom
