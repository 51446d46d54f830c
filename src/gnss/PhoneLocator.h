// Where the phone and the antenna are now, told from a fix: by the way that tracking has seen since it was measured,
// and by where the antenna sits.
#pragma once

#include "Component.h"
#include "GnssData.h"
#include "IAntennaOffsetDetector.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"

namespace plom {

class PhoneLocator : public Component {
 public:
  // Until then both are where the fix is.
  void Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
            std::shared_ptr<const IAntennaOffsetDetector> antenna);

  // The antenna's offset is taken off, turned as its user held it when the fix was taken, and the way since is added.
  // The bearing is his now, and tells where north lies: the scene need not know it yet.
  GeoCoordinate PhoneNow(const GnssData& fix, double userBearing) const;
  // It has gone and turned with the phone.
  GeoCoordinate AntennaNow(const GnssData& fix, double userBearing) const;
  // How far he has been from here in the last seconds, as far back as his way is known: metres on the level. So far may
  // a place be behind him that does not say when it was measured.
  double FarthestInLast(double seconds) const;
  // When it was measured, in monotonic seconds: sources may repeat old fixes as new ones.
  double MeasuredAt(const GnssData& fix) const;
  // Where the phone is now, only a fix can tell that was measured since then: monotonic seconds.
  double WayKnownSince() const;

 private:
  std::optional<PositionAndRotationValue> PoseAt(const GnssData& fix) const;  // none when one of them is not known

  Ref<const INtpProvider> _networkTime;
  std::shared_ptr<const ITimeMachine> _timeMachine;
  std::shared_ptr<const IAntennaOffsetDetector> _antenna;
};

}  // namespace plom
