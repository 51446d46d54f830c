/*
 * Fits a straight line to a walked path and derives bearing and scatter from it.
 * GetEstimatedDirection() treats each point's index as its time and fits x and y separately
 * against it, so the line also has a sense of direction, and a walk due north needs no special
 * case. The other two functions turn the result into a line equation for the distances and into a
 * compass bearing.
 */
#include "DirectionDetectorMath.h"

#include <stdexcept>

#include "GpsUtils.h"

namespace plom {

// For x values 0, 2, 4 the means are x = 2, t = 1, tt = 5/3 and xt = 10/3. The denominator is
// -2/3, which gives a start of 0 and a step of 2. With two or more points the denominator is never
// 0, as the times differ.
DirectionDetectorMath::Result DirectionDetectorMath::GetEstimatedDirection(const std::vector<Vector2d>& ps) {
  if (ps.size() < 2) throw std::out_of_range("At least 2 points should exists: ps");
  const auto pointCount = static_cast<double>(ps.size());
  // Means of x and y, of the time t, and of their products.
  double x = 0, y = 0, t = 0, tt = 0, xt = 0, yt = 0;
  Vector2d minCorner = ps.front(), maxCorner = ps.front();
  for (std::size_t i = 0; i < ps.size(); ++i) {
    const auto time = static_cast<double>(i);
    x += ps[i].x / pointCount;
    y += ps[i].y / pointCount;
    t += time / pointCount;
    tt += time * time / pointCount;
    xt += ps[i].x * time / pointCount;
    yt += ps[i].y * time / pointCount;
    minCorner = {std::min(minCorner.x, ps[i].x), std::min(minCorner.y, ps[i].y)};
    maxCorner = {std::max(maxCorner.x, ps[i].x), std::max(maxCorner.y, ps[i].y)};
  }
  // Fits x and y as linear functions of the time, by least squares.
  const double denominator = t * t - tt;
  const Vector2d lineStart{(xt * t - tt * x) / denominator, (yt * t - tt * y) / denominator};
  const Vector2d stepPerPoint{(t * x - xt) / denominator, (t * y - yt) / denominator};

  const auto [a, b, c] = CanonicalToGeneralLine(lineStart.x, lineStart.y, stepPerPoint.x, stepPerPoint.y);
  double sumOfSquares = 0;
  for (const Vector2d& p : ps) {
    const double distanceFromLine = (a * p.x + b * p.y + c) / std::hypot(a, b);
    sumOfSquares += distanceFromLine * distanceFromLine;
  }
  const double distanceRms = std::sqrt(sumOfSquares / pointCount);
  const Vector2d lineEnd{lineStart.x + stepPerPoint.x * (pointCount - 1),
                         lineStart.y + stepPerPoint.y * (pointCount - 1)};
  // The extent is the diagonal of the bounding box: an RMS of 0.1 m in a box of 3 by 4 m gives an
  // error of 0.02.
  return {GetEstimatedBearing(lineStart, lineEnd),
          distanceRms / (maxCorner - minCorner).Magnitude(),
          distanceRms,
          {lineStart, lineEnd}};
}

DirectionDetectorMath::Line DirectionDetectorMath::CanonicalToGeneralLine(double x1, double y1, double ax, double ay) {
  // A and B are not normalised, so callers divide by hypot(A, B) to get metres.
  return {ay, -ax, y1 * ax - x1 * ay};
}

double DirectionDetectorMath::GetEstimatedBearing(const Vector2d& a, const Vector2d& b) {
  constexpr double QUARTER_TURN = 90, HALF_TURN = 180, FULL_TURN = 360;
  // atan2 counts anticlockwise from east. South-west is -135 there, so 90 + 135 = 225, which wraps
  // to -135.
  const double bearing = QUARTER_TURN - std::atan2(b.y - a.y, b.x - a.x) / GpsUtils::DEGREES_TO_RADIANS;
  return bearing >= HALF_TURN ? bearing - FULL_TURN : bearing;
}

}  // namespace plom
