#include "SiteGround.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace plom {

void SiteGround::Read(const FileLine& line) {
  if (line.Command() == "slope") {
    _slopeEast = line.NumberArgument(0, "the rise to the east");
    _slopeNorth = line.NumberArgument(1, "the rise to the north");
  } else if (line.Command() == "hill") {
    _hills.push_back({line.NumberArgument(0, "metres east"), line.NumberArgument(1, "metres north"),
                      line.NumberArgument(2, "a radius"), line.NumberArgument(3, "a height")});
    if (_hills.back().Radius <= 0) line.ThrowError("expected a radius above 0.");
  }
}

double SiteGround::SlopeHeightAt(double east, double north) const {
  constexpr double MAX_SLOPE_DISTANCE = 1000;  // metres from the origin. The slope ends there
  return _slopeEast * std::clamp(east, -MAX_SLOPE_DISTANCE, MAX_SLOPE_DISTANCE) +
         _slopeNorth * std::clamp(north, -MAX_SLOPE_DISTANCE, MAX_SLOPE_DISTANCE);
}

// Returns the height of all hills at a position. A hill is level at its top and its edge, and steepest halfway.
double SiteGround::HillHeightAt(double east, double north) const {
  double heightOfHills = 0;
  for (const Hill& hill : _hills) {
    const double distanceRatio = std::hypot(east - hill.East, north - hill.North) / hill.Radius;
    if (distanceRatio < 1) heightOfHills += hill.Height * (1 + std::cos(std::numbers::pi * distanceRatio)) / 2;
  }
  return heightOfHills;
}

}  // namespace plom
