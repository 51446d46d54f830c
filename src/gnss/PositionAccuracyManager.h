// Tells the user how far the scene can be trusted: fixes compared with where the scene believes him to be.
#pragma once

#include <deque>

#include "Company.h"
#include "Component.h"
#include "GnssManager.h"
#include "PhoneLocator.h"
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

  // Since tracking began anew the scene may be turned by any angle, which no single fix tells: until it is trusted
  // again, it is never told to be exact.
  void DoubtScene();
  void TrustScene() { _isSceneDoubtful = false; }
  bool IsSceneDoubtful() const { return _isSceneDoubtful; }

  void OnFirstFrame() override;

 private:
  void AccuracyProcessing();
  void DecideState();
  AccuracyState GetState(const GnssData& gnssData, const CompanyViewModel& company) const;

  const LogPtr _log;
  Ref<GnssManager> _gnssManager;
  Ref<UserLocationManager> _userLocationManager;
  Ref<PhoneLocator> _phoneLocator;
  AccuracyState _currentState = AccuracyState::Undetectable;
  std::deque<AccuracyState> _stateQueue;
  bool _isSceneDoubtful = false;
};

}  // namespace plom
