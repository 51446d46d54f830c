// Whether a receiver outside the phone goes along with it. One that lies still while the phone is carried on was left
// behind, as in the van, and one that walks off without the phone is in a colleague's hand, until the two are side by
// side again. One that drives off from beside him takes him along, and any other once it is so far away that he must
// have come, too. While nobody knew the phone's way it may have been left, too, until it has gone a step with the
// phone: once it is found to be, nothing else tells that he has it again.
#pragma once

#include "GeoCoordinate.h"
#include "GnssData.h"
#include "ITimeMachine.h"

namespace plom {

class LeftReceiverDetector {
 public:
  // Metres: so near is whoever works with it, and farther no link reaches.
  static constexpr double CARRIED_RANGE = 5, LINK_RANGE = 100;

  struct Sample {
    GnssData Fix;
    PositionAndRotationValue Phone;  // when it was measured
  };

  void OnPosition(const GnssData& fix);  // also while nobody knows where the phone was
  // Since when the phone's way is known without a gap: monotonic seconds.
  void Update(const Sample& now, double trackedSince);

  bool IsLeftBehind() const { return _state == State::Left; }
  bool MayBeLeftBehind() const { return _state == State::Unknown; }
  // When the two were side by side last; none once the phone's way since has a gap.
  const Sample* LastSampleWithUser(double trackedSince) const {
    return _stateThen == State::WithHim && _trackedSince == trackedSince ? &_since : nullptr;
  }

 private:
  enum class State { WithHim, Unknown, Left };

  void Rest(const Sample& now);
  bool IsDriven(double stepsMetres, const Sample& now) const;
  void Begin(const Sample& now, State state);
  void BeTogether(const Sample& now);
  void LoseWay(const Sample& now);

  State _state = State::WithHim;
  GeoCoordinate _layAt;               // when it was last known to be with him, or tracking began anew
  Sample _since;                      // the two were side by side, or tracking began anew
  State _stateThen = State::Unknown;  // with him: they were side by side
  Sample _start;                      // of the step that is watched
  double _metresDriven = 0;           // faster than anybody walks, and without a rest since
  double _trackedSince = -1;
};

}  // namespace plom
