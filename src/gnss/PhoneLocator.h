// Where the phone and the antenna are now, told from a fix: by the way that tracking has seen since it was measured,
// and by where the antenna sits.
#pragma once

#include "Component.h"
#include "GnssData.h"
#include "IAntennaOffsetDetector.h"
#include "IGnssManager.h"
#include "INtpProvider.h"
#include "ITimeMachine.h"
#include "LeftReceiverDetector.h"
#include "LocateUser.h"

namespace plom {

class PhoneLocator : public Component {
 public:
  // Until then both are where the fix is.
  void Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
            std::shared_ptr<const IAntennaOffsetDetector> antenna);

  // The antenna's offset is taken off, turned as its user held it when the fix was taken, and the way since is added.
  // The bearing is his now, and tells where north lies: whoever moves or judges the scene gives that of the scene. Once
  // he has left his receiver behind, that tells where he was with it, and the way since is added.
  GeoCoordinate LocatePhone(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // The same as if he had it with him, wherever it lies.
  GeoCoordinate LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const;
  // It has gone and turned with the phone.
  GeoCoordinate LocateAntenna(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // How far he has been from here in the last seconds, as far back as his way is known: metres on the level.
  double MaxDistanceInLast(double seconds) const;
  // So far may a place be behind him that does not say when it was measured: metres.
  double MaxDistanceSince(const GnssData& fix) const;
  // Where the phone is now, only a fix can tell that was measured since then: monotonic seconds.
  double PathKnownSince() const;
  // His receiver lies elsewhere, as in the van: no fix of it tells where the phone is.
  bool IsReceiverLeftBehind() const;
  // He has told where he is. A receiver that lies far from there, and may have been left, says nothing against that.
  void OnLocationConfirmed(const GeoCoordinate& place);
  void CompareReceiverWith(const GeoCoordinate& place);  // for a receiver that has spoken only since
  void OnLocationPreviewed(const GeoCoordinate& place);  // on a map, until he tells it or gives it up
  void OnPreviewCancelled();
  bool IsReceiverOverridden() const;
  // Unless he has left it, and the way since has a gap.
  bool IsPhoneLocated() const { return !IsReceiverLeftBehind() || LastSampleWithUser(); }

  void OnFirstFrame() override;

 private:
  // What a place that he tells says of the receiver.
  struct UsersPlace {
    bool IsCompared = false;                    // with where it lies
    std::optional<GeoCoordinate> OverriddenAt;  // there, far from that place; until then as before
  };
  UsersPlace& LastPlace() { return _previewed ? *_previewed : _confirmed; }
  std::optional<PositionAndRotationValue> PoseAt(const GnssData& fix) const;  // none when one of them is not known
  GeoCoordinate PhoneSince(const LeftReceiverDetector::Sample& then, double userBearing) const;
  const LeftReceiverDetector::Sample* LastSampleWithUser() const;
  bool HasReceiver() const;
  void OnStatus(GnssStatus status);
  void OnPosition(const GnssData& fix);
  void OnFix(const GnssData& fix);

  Ref<const INtpProvider> _networkTime;
  std::shared_ptr<const ITimeMachine> _timeMachine;
  std::shared_ptr<const IAntennaOffsetDetector> _antenna;
  Ref<IGnssManager> _gnssManager;
  GeoCoordinate _newest;     // place that was heard
  Vector3 _walkedToThen{0};  // when it was news
  LeftReceiverDetector _receiver;
  std::string _receiverId;
  UsersPlace _confirmed;
  std::optional<UsersPlace> _previewed;
};

}  // namespace plom
