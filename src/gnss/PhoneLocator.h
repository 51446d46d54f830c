// Computes the current positions of phone and antenna from a fix. Adds the path that the phone has moved since the fix
// was measured, and subtracts the antenna's offset.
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
  // Before Init(), LocatePhone() and LocateAntenna() return the position of the fix.
  void Init(const INtpProvider* networkTime, std::shared_ptr<const ITimeMachine> timeMachine,
            std::shared_ptr<const IAntennaOffsetDetector> antenna);

  // Returns the phone's current position: the fix, minus the antenna's offset, plus the path since the fix was
  // measured. The path is added only if the fix has a timestamp and the phone's pose at that time is stored. If the
  // receiver was left behind, uses the last fix that was measured beside the user instead, if there is one.
  // userBearing: the user's current heading, in degrees clockwise from north. This heading gives the directions of the
  // path and of the antenna's offset. Code that moves or checks the scene passes the user's heading in the scene.
  GeoCoordinate LocatePhone(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // Like LocatePhone(), but assumes that the receiver is with the user.
  GeoCoordinate LocatePhoneAtReceiver(const GnssData& fix, double userBearing) const;
  // Returns the antenna's current position. Assumes that the antenna has moved and turned with the phone since the fix
  // was measured. If the phone's pose at that time is not stored, returns the position of the fix.
  GeoCoordinate LocateAntenna(const GnssData& fix, double userBearing = FindUserHeading()) const;
  // Returns the maximum horizontal distance between the phone's current position and its positions in the last seconds,
  // in metres. Ignores times at which the position is unknown.
  double MaxPhoneMovementInLast(double seconds) const;
  // Returns how far the user may have walked since this fix was measured, in metres. Returns 0 if the fix has a
  // timestamp, because LocatePhone() adds the path then.
  double MaxUserMovementSince(const GnssData& fix) const;
  // Returns the start of the time for which the phone's path is known, in monotonic seconds. An older fix cannot give
  // the phone's current position.
  double PhonePathKnownSince() const;
  // True if the receiver is not with the user, for example because it is in the van.
  bool IsReceiverLeftBehind() const;
  // Call this when the user's position has become reliable. Compares it with the receiver's position. If the two
  // positions are far apart, and it is unknown if the user has the receiver, MustIgnoreReceiver() returns true.
  void OnLocationConfirmed(const GeoCoordinate& userPosition);
  // Call this regularly. Repeats the comparison of OnLocationConfirmed() if the receiver had no valid fix then, if
  // another receiver has connected since, or after OnPreviewCancelled().
  void CompareReceiverPositionWith(const GeoCoordinate& userPosition);
  // Like OnLocationConfirmed(), for a position that the user is still choosing on the map.
  void OnLocationPreviewed(const GeoCoordinate& userPosition);
  void OnPreviewCancelled();
  // True if the receiver's fixes must be ignored, because the user's position contradicts them. Always false unless the
  // mode is ExternalWithPrecissionDetection.
  bool MustIgnoreReceiver() const;
  // False if the receiver was left behind, and the phone's path since then is unknown.
  bool CanLocatePhone() const { return !IsReceiverLeftBehind() || LastSampleWithUser(); }

  void OnFirstFrame() override;

 private:
  // Result of comparing the receiver's position with the user's.
  struct ReceiverComparison {
    bool IsFinished = false;  // false until the receiver has a valid fix
    // The receiver's position if it is far from the user, otherwise empty. While IsFinished is false, this is still the
    // result of the previous comparison.
    std::optional<GeoCoordinate> FarReceiverPosition;
  };
  ReceiverComparison& LatestComparison() { return _previewComparison ? *_previewComparison : _confirmedComparison; }
  // The phone's pose when the fix was measured. Empty if the fix has no timestamp, or if the pose is not stored.
  std::optional<PositionAndRotationValue> PhonePoseAt(const GnssData& fix) const;
  GeoCoordinate LocatePhoneFromSample(const LeftReceiverDetector::Sample& sample, double userBearing) const;
  const LeftReceiverDetector::Sample* LastSampleWithUser() const;
  bool UsesExternalReceiver() const;
  void OnGnssStatusChanged(GnssStatus status);
  void StoreFixPosition(const GnssData& fix);
  void DetectLeftReceiver(const GnssData& fix);

  Ref<const INtpProvider> _ntpProvider;
  std::shared_ptr<const ITimeMachine> _timeMachine;
  std::shared_ptr<const IAntennaOffsetDetector> _antennaOffsetDetector;
  Ref<IGnssManager> _gnssManager;
  GeoCoordinate _lastFixPosition;
  Vector3 _phonePositionAtLastFix{0};  // PositionWithoutJumps() when _lastFixPosition first arrived
  LeftReceiverDetector _leftReceiverDetector;
  std::string _receiverId;
  ReceiverComparison _confirmedComparison;
  std::optional<ReceiverComparison> _previewComparison;
};

}  // namespace plom
