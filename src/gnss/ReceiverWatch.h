// Whether a receiver outside the phone goes along with it. One that lies still while the phone is carried on was left
// behind, as in the van, until the two are side by side again, or it has driven so far that he must have come along.
#pragma once

#include "GnssData.h"
#include "ITimeMachine.h"

namespace plom {

class ReceiverWatch {
 public:
  struct Moment {
    GnssData Fix;
    PositionAndRotationValue Phone;  // when it was measured
  };

  void HearPlace(const GnssData& fix);  // also while nobody knows where the phone was
  // Since when the phone's way is known without a gap: monotonic seconds.
  void Hear(const Moment& now, double trackedSince);

  bool IsLeft() const { return _isLeft; }
  // When the two were side by side last; none once the phone's way since has a gap.
  const Moment* LastTogether(double trackedSince) const {
    return _isTogether && _trackedSince == trackedSince ? &_start : nullptr;
  }

 private:
  bool _isLeft = false;
  GeoCoordinate _layAt;      // before it was left
  Moment _start;             // of the two ways that are compared
  bool _isTogether = false;  // they began side by side
  double _trackedSince = -1;
};

}  // namespace plom
