// Computes the current positions of phone and antenna from a fix. Adds the path that the phone has moved since the fix
// was measured, and considers where the antenna is mounted.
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
  // Before this call, LocatePhone() and LocateAntenna() return the position of the fix.
  void Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
            std::shared_ptr<const IAntennaOffsetDetector> antenna);

  // Returns the phone's current position: the fix, minus the antenna's offset, plus the path since the fix was
  // measured. The path is added only if the fix has a timestamp. If the receiver was left behind, the last fix that
  // was measured beside the user is used instead, if there is one.
  // userBearing is the user's current heading: it gives the direction of north in the world. Code that moves or checks
  // the scene passes the heading in the scene.
  GeoCoordinate LocatePhone(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // Like LocatePhone(), but assumes that the receiver is with the user.
  GeoCoordinate LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const;
  // Returns the antenna's current position. Assumes that it has moved and turned with the phone since the fix.
  GeoCoordinate LocateAntenna(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // The maximum horizontal distance between the current position and those of the last seconds, in metres. Ignores
  // times at which the position is unknown.
  double MaxDistanceInLast(double seconds) const;
  // How far the user may have walked since this fix was measured, in metres. 0 if the fix has a timestamp.
  double MaxDistanceSince(const GnssData& fix) const;
  // The phone's path is known since this time, in monotonic seconds. An older fix cannot give the phone's current
  // position.
  double PathKnownSince() const;
  // True if the receiver is not with the user, for example because it is in the van.
  bool IsReceiverLeftBehind() const;
  // Call this when the user's position has become reliable. If the receiver is far from there, and it is unknown if the
  // user has it, IsReceiverOverridden() returns true.
  void OnLocationConfirmed(const GeoCoordinate& userPosition);
  void CompareReceiverWith(const GeoCoordinate& userPosition);  // has no effect if the last comparison had a valid fix
  void OnLocationPreviewed(const GeoCoordinate& userPosition);  // while the user chooses this position on the map
  void OnPreviewCancelled();
  bool IsReceiverOverridden() const;  // false unless the mode is ExternalWithPrecissionDetection
  // False if the receiver was left behind and tracking has been interrupted since.
  bool CanLocatePhone() const { return !IsReceiverLeftBehind() || LastSampleWithUser(); }

  void OnFirstFrame() override;

 private:
  // Result of comparing the receiver's position with the user's.
  struct ReceiverCheck {
    bool IsCompared = false;  // false until the receiver has a fix
    // The receiver's position if it is far from the user, otherwise empty. While IsCompared is false: the last result.
    std::optional<GeoCoordinate> OverriddenPosition;
  };
  ReceiverCheck& LatestCheck() { return _previewCheck ? *_previewCheck : _confirmedCheck; }
  // The phone's pose when the fix was measured. Empty if the fix has no timestamp, or if the pose is not stored.
  std::optional<PositionAndRotationValue> PhonePoseAt(const GnssData& fix) const;
  GeoCoordinate AddPathSince(const LeftReceiverDetector::Sample& sample, double userBearing) const;
  const LeftReceiverDetector::Sample* LastSampleWithUser() const;
  bool HasReceiver() const;
  void OnGnssStatusChanged(GnssStatus status);
  void StoreFixPosition(const GnssData& fix);
  void DetectLeftReceiver(const GnssData& fix);

  Ref<const INtpProvider> _networkTime;
  std::shared_ptr<const ITimeMachine> _timeMachine;
  std::shared_ptr<const IAntennaOffsetDetector> _antennaOffsetDetector;
  Ref<IGnssManager> _gnssManager;
  GeoCoordinate _lastFixPosition;      // of the last fix that did not repeat an old position
  Vector3 _phonePositionAtLastFix{0};  // PositionWithoutJumps() when that fix arrived
  LeftReceiverDetector _leftReceiverDetector;
  std::string _receiverId;
  ReceiverCheck _confirmedCheck;
  std::optional<ReceiverCheck> _previewCheck;
};

}  // namespace plom
