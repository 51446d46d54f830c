// Finds the direction of a path by a fitted line, and the distance of its points from that line.
#pragma once

#include <array>
#include <vector>

#include "Vector2d.h"

namespace plom {

// Points are in metres, x to the east and y to the north, and were measured at equal intervals.
struct DirectionDetectorMath {
  struct Result {
    double Value = 0;                          // degrees clockwise from north, in [-180, 180)
    double Error = 0;                          // ratio of DistanceRms to the path's extent
    double DistanceRms = 0;                    // root mean square distance of the points from the line, in metres
    std::array<Vector2d, 2> DirectionSegment;  // start and end of the line
  };
  // A line with the equation A x + B y + C = 0.
  struct Line {
    double A, B, C;
  };

  // Fits a line to the points. Throws std::out_of_range for fewer than two points. If all points are equal, the errors
  // are NaN.
  static Result GetEstimatedDirection(const std::vector<Vector2d>& ps);
  // Returns the line through the point (x1, y1) in the direction (ax, ay).
  static Line CanonicalToGeneralLine(double x1, double y1, double ax, double ay);
  // Returns the direction from a to b in degrees clockwise from north, in [-180, 180).
  static double GetEstimatedBearing(const Vector2d& a, const Vector2d& b);
};

}  // namespace plom
