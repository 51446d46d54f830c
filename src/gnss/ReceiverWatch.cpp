#include "ReceiverWatch.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"

namespace plom {

// Lengths are compared, no directions: how the scene is turned may not be known.
void ReceiverWatch::Hear(const Moment& now, double trackedSince) {
  constexpr double STEP = 1, NEAR = 2, FAR = 5, LINK = 100;  // metres
  const double chance = 2 * FarthestByChance(now.Fix);
  const Vector3 way = now.Phone.Position - _start.Phone.Position;
  const double phones = std::hypot(way.x, way.z);
  const GeoCoordinate place = ToGeoCoordinate(now.Fix);
  const double receivers = GpsUtils::GetDistance(ToGeoCoordinate(_start.Fix), place);
  const bool isWayKnown = std::exchange(_trackedSince, trackedSince) == trackedSince;
  const bool goTogether = isWayKnown && receivers > STEP + chance && receivers < 2 * phones && phones < 2 * receivers;
  if (!_isLeft) _layAt = place;
  const bool hasTakenHimAlong = GpsUtils::GetDistance(_layAt, place) > LINK + chance;  // no link reaches so far
  const bool isWithHim = goTogether || hasTakenHimAlong;
  if (isWithHim) _isLeft = false;
  if (isWithHim || !isWayKnown || receivers > (_isTogether ? FAR : STEP) + chance) {
    _start = now;
    _isTogether = !_isLeft;
  } else if (_isTogether) {
    _isLeft = _isLeft ? std::max(phones, receivers) > NEAR + chance : phones > FAR + chance && receivers < phones / 3;
  }
}

}  // namespace plom
