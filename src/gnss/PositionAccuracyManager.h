// Rates the accuracy of the scene: compares fixes with the user's position in the scene.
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

// Rates the accuracy once a second. The state changes only if another state was clearly more frequent in the last ten
// ratings.
class PositionAccuracyManager : public Component {
 public:
  PositionAccuracyManager();

  PositionStateChangedEvent OnPositionStateChangedEvent;

  AccuracyState GetCurrentState() const { return _currentState; }
  void ResetAccuracy();
  void StartAccuracyDetection();
  void StopAccuracyDetection();
  void SetPositionState(AccuracyState newAccuracyState);

  // If tracking has a new origin, the scene may have a wrong position and a wrong heading. A fix corrects only the
  // position. As long as the heading is uncertain, fixes near the scene's position do not lead to NormalAccuracy.
  bool WasPositionEverReliable() const {
    return _isPositionKnown;
  }  // true if the scene's position has ever been reliable
  void MarkSceneUncertain();
  void MarkPositionUncertain();
  void MarkPositionReliable();
  void MarkHeadingReliable();
  void MarkSceneReliable();
  bool IsPositionUncertain() const { return _isPositionUncertain; }
  bool IsHeadingUncertain() const { return _isHeadingUncertain; }
  // True if the scene's heading was set and is still reliable. False after a new origin or a drift, and while tracking
  // is lost.
  bool IsHeadingKnown() const;
  // True if the position or heading is uncertain, if the scene has drifted, or if tracking is lost.
  bool IsSceneUncertain() const;
  // True if the scene is clearly in the wrong place, and no receiver corrects it.
  bool HasSceneDrifted() const;
  // True if the user has walked 20 m without a fix from the receiver. Then the scene may be metres off.
  bool HasUserWalkedWithoutFix() const;

  void OnFirstFrame() override;

 private:
  bool HasLostTracking() const;
  bool UsesInternalReceiver() const;  // the phone's own; its fixes are rated only as ErrorAccuracy or Undetectable
  void OnNewFix(const GnssData& fix);
  void MeasureDistanceWithoutFix();
  void AccuracyProcessing();
  void DiscardRatings(const CompanyViewModel& company);  // called while the receiver may not be with the user
  void UpdateState();
  AccuracyState RateFix(const GnssData& gnssData, const CompanyViewModel& company) const;

  const LogPtr _log;
  Ref<GnssManager> _gnssManager;
  Ref<UserLocationManager> _userLocationManager;
  Ref<PhoneLocator> _phoneLocator;
  Ref<TrackingWatch> _trackingWatch;
  AccuracyState _currentState = AccuracyState::Undetectable;
  std::deque<AccuracyState> _stateQueue;  // the last ratings
  bool _isPositionKnown = false, _isPositionUncertain = false;
  bool _isHeadingSet = false, _isHeadingUncertain = false;
  std::optional<GeoCoordinate> _stepStartPosition;  // start of the user's current step
  double _metresWalkedWithoutFix = 0;               // walked since the last fix or reliable position
};

}  // namespace plom
