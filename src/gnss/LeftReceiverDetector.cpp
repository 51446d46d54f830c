#include "LeftReceiverDetector.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"

namespace plom {
namespace {

// Lengths are compared, no directions: how the scene is turned may not be known.
struct Ways {
  Ways(const LeftReceiverDetector::Sample& from, const LeftReceiverDetector::Sample& to)
      : Phone(std::hypot(to.Phone.Position.x - from.Phone.Position.x, to.Phone.Position.z - from.Phone.Position.z)),
        Receiver(GpsUtils::GetDistance(ToGeoCoordinate(from.Fix), ToGeoCoordinate(to.Fix))),
        Chance(ErrorBound(from.Fix) + ErrorBound(to.Fix)) {}
  double Apart() const { return std::abs(Phone - Receiver); }  // at least, if they began side by side
  double Phone, Receiver, Chance;                              // metres
};

bool IsSurer(const GnssData& now, const GnssData& then) { return 2 * ErrorBound(now) < ErrorBound(then); }

}  // namespace

// Farther than its link reaches it has taken its user along, as in a car.
void LeftReceiverDetector::OnPosition(const GnssData& fix) {
  const GeoCoordinate place = ToGeoCoordinate(fix);
  if (GpsUtils::GetDistance(_layAt, place) > LINK_RANGE + 2 * ErrorBound(fix)) {
    _state = State::WithHim;
    _stateThen = State::Unknown;
  }
  if (_state == State::WithHim) _layAt = place;
}

void LeftReceiverDetector::Update(const Sample& now, double trackedSince) {
  constexpr double STEP = 1, NEAR = 1, ROUND_HIS_POLE = 3;  // metres
  constexpr double DRIFT = 0.05;                            // of tracking, a metre
  constexpr double RESTS = 0.3;                             // metres a second
  if (std::exchange(_trackedSince, trackedSince) != trackedSince) return LoseWay(now);
  if (_state == State::WithHim && _stateThen != State::WithHim) return BeTogether(now);

  if (IsSurer(now.Fix, _start.Fix)) _start = now;  // else none would be long enough to count
  const Ways step(_start, now), all(_since, now);
  const bool isBeside = all.Apart() < CARRIED_RANGE + all.Chance + DRIFT * all.Phone;
  if (step.Receiver < RESTS * (now.Fix.MeasuredAt - _start.Fix.MeasuredAt)) Rest(now);
  if (step.Receiver > STEP + step.Chance) {
    const bool isTogether =
        step.Apart() < std::min(CARRIED_RANGE + step.Chance, std::max(step.Phone, step.Receiver) / 2);
    _metresDriven = IsDriven(step.Receiver, now) ? _metresDriven + step.Receiver : 0;
    _start = now;
    if (isTogether && (isBeside || _stateThen != State::WithHim)) return BeTogether(now);
    if (_metresDriven > 0 && all.Phone < CARRIED_RANGE) return Begin(now, _stateThen);  // he sits in the car
  }
  if (_state == State::Left) {
    if (_stateThen == State::WithHim && std::max(all.Phone, all.Receiver) < NEAR + all.Chance) _state = State::WithHim;
  } else if (!isBeside) {
    _state = State::Left;
  } else if (IsSurer(now.Fix, _since.Fix)) {
    Begin(now, _state);  // by now the receiver knows better where the two are
  } else if (_state == State::Unknown && all.Phone > ROUND_HIS_POLE + all.Chance && all.Receiver < all.Phone / 3) {
    _state = State::Left;
  }
}

// Its next step is timed from when it moves again.
void LeftReceiverDetector::Rest(const Sample& now) {
  _start.Fix.MeasuredAt = now.Fix.MeasuredAt;
  _metresDriven = 0;
}

// Faster than anybody walks; from then on also while the car brakes.
bool LeftReceiverDetector::IsDriven(double stepsMetres, const Sample& now) const {
  constexpr double FASTEST_ON_FOOT = 2.5;  // metres a second
  return _metresDriven > CARRIED_RANGE || stepsMetres > FASTEST_ON_FOOT * (now.Fix.MeasuredAt - _start.Fix.MeasuredAt);
}

void LeftReceiverDetector::Begin(const Sample& now, State state) {
  _since = _start = now;
  _state = _stateThen = state;
}

void LeftReceiverDetector::BeTogether(const Sample& now) {
  Begin(now, State::WithHim);
  _metresDriven = 0;
}

void LeftReceiverDetector::LoseWay(const Sample& now) {
  Begin(now, _state == State::WithHim ? State::Unknown : _state);
  _layAt = ToGeoCoordinate(now.Fix);
}

}  // namespace plom
