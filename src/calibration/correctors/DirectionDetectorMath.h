// Which way a track leads, and how well a straight line tells it.
#pragma once

#include <array>
#include <vector>

#include "Vector2d.h"

namespace plom {

// Points are metres, x east and y north, taken at equal steps of time.
struct DirectionDetectorMath {
  struct Result {
    double Value = 0;                          // degrees clockwise from north, in [-180, 180)
    double Error = 0;                          // DistanceRms as a share of the track's extent
    double DistanceRms = 0;                    // metres of the points from the line
    std::array<Vector2d, 2> DirectionSegment;  // where the line is at the first and at the last point
  };
  // a x + b y + c = 0
  struct Line {
    double A, B, C;
  };

  // Fewer than two points are an std::out_of_range. Where all of them coincide, the errors are not numbers.
  static Result GetEstimatedDirection(const std::vector<Vector2d>& ps);
  // Through a point, along a direction.
  static Line CanonicalToGeneralLine(double x1, double y1, double ax, double ay);
  static double GetEstimatedBearing(const Vector2d& a, const Vector2d& b);
};

}  // namespace plom
