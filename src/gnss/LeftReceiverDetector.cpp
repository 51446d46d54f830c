#include "LeftReceiverDetector.h"

#include "GnssDataExtensions.h"
#include "GpsUtils.h"

namespace plom {
namespace {

// How far phone and receiver have moved between two samples, without directions: the scene's heading may be wrong.
struct Movement {
  Movement(const LeftReceiverDetector::Sample& from, const LeftReceiverDetector::Sample& to)
      : Phone(std::hypot(to.Phone.Position.x - from.Phone.Position.x, to.Phone.Position.z - from.Phone.Position.z)),
        Receiver(GpsUtils::GetDistance(ToGeoCoordinate(from.Fix), ToGeoCoordinate(to.Fix))),
        MaxError(ErrorBound(from.Fix) + ErrorBound(to.Fix)) {}
  double MinDistanceApart() const { return std::abs(Phone - Receiver); }  // metres, if both were together at the start
  double Phone, Receiver, MaxError;                                       // metres
};

bool IsMuchMoreAccurate(const GnssData& now, const GnssData& then) { return 2 * ErrorBound(now) < ErrorBound(then); }

}  // namespace

// If the receiver has moved farther than its connection reaches, the user must have come along, for example by car.
void LeftReceiverDetector::UpdatePosition(const GnssData& fix) {
  const GeoCoordinate position = ToGeoCoordinate(fix);
  if (GpsUtils::GetDistance(_linkRangeCentre, position) > LINK_RANGE + 2 * ErrorBound(fix)) {
    _state = State::WithUser;
    _referenceState = State::Unknown;
  }
  if (_state == State::WithUser) _linkRangeCentre = position;
}

void LeftReceiverDetector::Update(const Sample& now, double trackedSince) {
  constexpr double MIN_STEP = 1, RETURN_TOLERANCE = 1, MAX_WALK_AROUND_POLE = 3;  // metres
  constexpr double TRACKING_DRIFT = 0.05;                                         // metres per metre walked
  constexpr double MAX_RESTING_SPEED = 0.3;                                       // metres per second
  if (std::exchange(_trackedSince, trackedSince) != trackedSince) return RestartAfterGap(now);
  if (_state == State::WithUser && _referenceState != State::WithUser) return SetWithUser(now);

  if (IsMuchMoreAccurate(now.Fix, _stepStart.Fix)) _stepStart = now;  // otherwise, the poor old fix hides movements
  const Movement step(_stepStart, now), total(_referenceSample, now);
  const bool isNearUser = total.MinDistanceApart() < CARRIED_RANGE + total.MaxError + TRACKING_DRIFT * total.Phone;
  if (step.Receiver < MAX_RESTING_SPEED * (now.Fix.MeasuredAt - _stepStart.Fix.MeasuredAt)) RestartStepTime(now);
  if (step.Receiver > MIN_STEP + step.MaxError) {
    const bool movesWithUser =
        step.MinDistanceApart() < std::min(CARRIED_RANGE + step.MaxError, std::max(step.Phone, step.Receiver) / 2);
    _drivenMetres = IsDriving(step.Receiver, now) ? _drivenMetres + step.Receiver : 0;
    _stepStart = now;
    if (movesWithUser && (isNearUser || _referenceState != State::WithUser)) return SetWithUser(now);
    if (_drivenMetres > 0 && total.Phone < CARRIED_RANGE)
      return SetReference(now, _referenceState);  // the user is in the same vehicle, so this drive is ignored
  }
  if (_state == State::Left) {
    if (_referenceState == State::WithUser && std::max(total.Phone, total.Receiver) < RETURN_TOLERANCE + total.MaxError)
      _state = State::WithUser;
  } else if (!isNearUser) {
    _state = State::Left;
  } else if (IsMuchMoreAccurate(now.Fix, _referenceSample.Fix)) {
    SetReference(now, _state);  // from now on, measures movements from this more accurate fix
  } else if (_state == State::Unknown && total.Phone > MAX_WALK_AROUND_POLE + total.MaxError &&
             total.Receiver < total.Phone / 3) {
    _state = State::Left;
  }
}

// Sets the start time of the receiver's next step to now. Called while the receiver stands still.
void LeftReceiverDetector::RestartStepTime(const Sample& now) {
  _stepStart.Fix.MeasuredAt = now.Fix.MeasuredAt;
  _drivenMetres = 0;
}

// True if the receiver moves faster than a person can walk. After 5 m in a vehicle, slow steps count too, because the
// vehicle may brake.
bool LeftReceiverDetector::IsDriving(double stepMetres, const Sample& now) const {
  constexpr double MAX_WALKING_SPEED = 2.5;  // metres per second
  return _drivenMetres > CARRIED_RANGE ||
         stepMetres > MAX_WALKING_SPEED * (now.Fix.MeasuredAt - _stepStart.Fix.MeasuredAt);
}

void LeftReceiverDetector::SetReference(const Sample& now, State state) {
  _referenceSample = _stepStart = now;
  _state = _referenceState = state;
}

void LeftReceiverDetector::SetWithUser(const Sample& now) {
  SetReference(now, State::WithUser);
  _drivenMetres = 0;
}

void LeftReceiverDetector::RestartAfterGap(const Sample& now) {
  SetReference(now, _state == State::WithUser ? State::Unknown : _state);
  _linkRangeCentre = ToGeoCoordinate(now.Fix);
}

}  // namespace plom
