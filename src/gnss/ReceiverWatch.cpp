#include "ReceiverWatch.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"

namespace plom {

// Farther than its link reaches it has taken its user along, as in a car.
void ReceiverWatch::HearPlace(const GnssData& fix) {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (GpsUtils::GetDistance(_layAt, place) > LINK + 2 * FarthestByChance(fix)) {
    _isLeft = false;
    _began = Began::Together;
  }
  if (!_isLeft && _began == Began::Together) _layAt = place;
}

// Lengths are compared, no directions: how the scene is turned may not be known.
void ReceiverWatch::Hear(const Moment& now, double trackedSince) {
  constexpr double STEP = 1, NEAR = 2, ROUND_HIS_POLE = 3;  // metres
  const double chance = 2 * FarthestByChance(now.Fix);
  const Vector3 way = now.Phone.Position - _start.Phone.Position;
  const double phones = std::hypot(way.x, way.z);
  const double receivers = GpsUtils::GetDistance(ToGeoCoordinate(_start.Fix), ToGeoCoordinate(now.Fix));
  if (std::exchange(_trackedSince, trackedSince) != trackedSince) {
    _layAt = ToGeoCoordinate(now.Fix);
    return Begin(now, _isLeft ? Began::Apart : Began::Anyhow);
  }
  if (receivers > STEP + chance && receivers < 2 * phones && phones < 2 * receivers) return Begin(now, Began::Together);
  const bool wereTogether = _began == Began::Together;
  if (receivers > (wereTogether ? BESIDE : STEP) + chance) return Begin(now, _isLeft ? Began::Apart : _began);
  if (_began == Began::Apart) return;
  _isLeft = _isLeft ? std::max(phones, receivers) > NEAR + chance
                    : phones > (wereTogether ? BESIDE : ROUND_HIS_POLE) + chance && receivers < phones / 3;
  if (_isLeft && !wereTogether) _began = Began::Apart;  // nobody knows where they are side by side
}

void ReceiverWatch::Begin(const Moment& now, Began began) {
  _start = now;
  _began = began;
  _isLeft = began == Began::Apart;
}

}  // namespace plom
