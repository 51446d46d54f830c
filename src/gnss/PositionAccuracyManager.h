// Tells the user how far the scene can be trusted: fixes compared with where the scene believes him to be.
#pragma once

#include <deque>

#include "Company.h"
#include "Component.h"
#include "GnssManager.h"
#include "PhoneLocator.h"
#include "TrackingWatch.h"
#include "UserLocationManager.h"

namespace plom {

enum class AccuracyState : std::uint8_t { Undetectable, NormalAccuracy, WarningAccuracy, ErrorAccuracy };
PLOM_DESCRIBE_ENUM(AccuracyState, Undetectable, NormalAccuracy, WarningAccuracy, ErrorAccuracy)

using PositionStateChangedEvent = Event<AccuracyState>;

// Judges once a second from its first frame on. The state changes only when another one clearly leads in the last ten
// seconds.
class PositionAccuracyManager : public Component {
 public:
  PositionAccuracyManager();

  PositionStateChangedEvent OnPositionStateChangedEvent;

  AccuracyState GetCurrentState() const { return _currentState; }
  void ResetAccuracy();
  void StartAccuracyDetection();
  void StopAccuracyDetection();
  void SetPositionState(AccuracyState newAccuracyState);

  // Since tracking began anew the scene may stand anywhere, and be turned by any angle. A receiver's fix tells the
  // place alone, its walk the heading: until both are known, the scene is never told to be exact.
  bool IsPlaceKnown() const { return _isPlaceKnown; }  // somebody has told it once: a user, or a receiver
  void MarkSceneUncertain();
  void MarkPositionUncertain();
  void TrustPlace();
  void TrustHeading();
  void TrustScene();
  bool IsPositionUncertain() const { return _isPositionUncertain; }
  bool IsHeadingUncertain() const { return _isHeadingUncertain; }
  // Somebody has told which way the scene is turned, and it has not been carried off since.
  bool IsHeadingKnown() const;
  // Then no fix tells how exactly it stands; nor while tracking is lost, or once the scene has left the user.
  bool IsSceneUncertain() const;
  // Nothing corrects the scene unless it relies on a receiver: it clearly stands elsewhere, whoever has found that.
  bool HasSceneDrifted() const;
  // The scene relies on a receiver, and has heard nothing of it while the user went 20 m: it may be metres off.
  bool IsReceiverSilent() const;

  void OnFirstFrame() override;

 private:
  bool IsTrackingGone() const;
  bool IsWithoutReceiver() const;  // the phone's own positions tell when the scene is wrong, and nothing else
  void OnFix(const GnssData& fix);
  void FollowUser();
  void AccuracyProcessing();
  void StopJudging(const CompanyViewModel& company);  // until the receiver is with its user again
  void DecideState();
  AccuracyState GetState(const GnssData& gnssData, const CompanyViewModel& company) const;

  const LogPtr _log;
  Ref<GnssManager> _gnssManager;
  Ref<UserLocationManager> _userLocationManager;
  Ref<PhoneLocator> _phoneLocator;
  Ref<TrackingWatch> _tracking;
  AccuracyState _currentState = AccuracyState::Undetectable;
  std::deque<AccuracyState> _stateQueue;
  bool _isPlaceKnown = false, _isPositionUncertain = false;
  bool _isHeadingSet = false, _isHeadingUncertain = false;
  std::optional<GeoCoordinate> _followedTo;  // the user, since the place was known last
  double _metresInSilence = 0;               // that he has gone since
};

}  // namespace plom
