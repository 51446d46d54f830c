// Detects if an external receiver is with the user. It compares how far phone and receiver have moved:
// - The receiver was left behind if it does not move while the phone is carried away.
// - A colleague has taken it if it walks away without the phone.
// - If it drives away while the user does not walk, the user sits in the same vehicle.
// - If it is farther away than its connection reaches, the user must have come along.
// A receiver that was left is with the user again once both are back where they were together. The same applies if both
// move a step together, unless they are known to be far apart. If tracking was interrupted while the user had the
// receiver, it is unknown if the user still has it, until the two move together or apart.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "ITimeMachine.h"

namespace plom {

class LeftReceiverDetector {
 public:
  // In metres. While the receiver is with the user, it is nearer than CARRIED_RANGE. LINK_RANGE is the maximum range of
  // the receiver's connection to the phone.
  static constexpr double CARRIED_RANGE = 5, LINK_RANGE = 100;

  struct Sample {
    GnssData Fix;
    PositionAndRotationValue Phone;  // the phone's pose when the fix was measured
  };

  void UpdatePosition(const GnssData& fix);  // call it for each fix, even if the phone's pose is unknown
  // trackedSince: the start of the current period of uninterrupted tracking, in monotonic seconds.
  void Update(const Sample& now, double trackedSince);

  bool IsLeftBehind() const { return _state == State::Left; }
  bool MayBeLeftBehind() const { return _state == State::Unknown; }
  // The last sample in which phone and receiver were together. Null if there is none since tracking was interrupted.
  const Sample* LastSampleWithUser(double trackedSince) const {
    return _referenceState == State::WithUser && _trackedSince == trackedSince ? &_referenceSample : nullptr;
  }

 private:
  enum class State { WithUser, Unknown, Left };

  void RestartStepTime(const Sample& now);
  bool IsDriving(double stepMetres, const Sample& now) const;
  void SetReference(const Sample& now, State state);
  void SetWithUser(const Sample& now);
  void RestartAfterGap(const Sample& now);

  State _state = State::WithUser;
  GeoCoordinate _linkRangeCentre;          // the receiver's last position with the user, or after lost tracking
  Sample _referenceSample;                 // longer movements are measured from this sample
  State _referenceState = State::Unknown;  // WithUser: phone and receiver were together at _referenceSample
  Sample _stepStart;                       // start of the receiver's current step
  double _drivenMetres = 0;                // distance of the receiver's current drive in a vehicle
  double _trackedSince = -1;
};

}  // namespace plom
