// Asks the correctors of position, direction and height in turn, with every new fix or once a second, and once a second
// the one that sees the ground. While tracking is lost the user's place goes on following the receiver, and nothing
// else is corrected.
#pragma once

#include "DirectionCorrector.h"
#include "HeightCorrectors.h"
#include "IGnssManager.h"
#include "ILocationCorrectorsOrchestrator.h"
#include "PositionCorrector.h"

namespace plom {

class LocationCorrectorsOrchestrator : public ILocationCorrectorsOrchestrator {
 public:
  // Needs the scene's root "DynamicObjects". Each argument is an std::invalid_argument when missing.
  LocationCorrectorsOrchestrator(IGnssManager* gnssManager, std::unique_ptr<PositionCorrector> positionCorrector,
                                 std::unique_ptr<DirectionCorrector> directionCorrector,
                                 std::unique_ptr<ArHeightCorrector> arHeightCorrector,
                                 std::unique_ptr<GnssHeightCorrector> gnssHeightCorrector);
  ~LocationCorrectorsOrchestrator() override { Stop(); }

  Event<> OnPlaceMeasured;  // by a receiver, whether the scene stood right or not

  void Start() override;
  void Stop() override;
  void Resume() override {
    _isPaused = false;
    HearAnew();  // a load may have just ended
  }
  void Pause() override { _isPaused = true; }
  void ChangeState(std::shared_ptr<const DebugState> state) override;
  void InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled, bool isGnssElevationEnabled) override;
  bool IsArHeightCorrectionEnabled() const override { return _isAutoVerticalDriftAdjustmentEnabled; }
  void OnAutoVerticalDriftAdjustmentEnabledChanged(bool isEnabled) override {
    _isAutoVerticalDriftAdjustmentEnabled = isEnabled;
    _arHeightCorrector->ForceNextCorrection();  // a pole may have told the height until now
  }
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override {
    if (std::exchange(_isGnssElevationEnabled, isEnabled) != isEnabled) HearAnew();
  }

  void Calibrated() { _arHeightCorrector->Calibrated(); }
  std::optional<PhoneHeight> MeasureHeight() {
    return _tracking->IsLost() ? std::nullopt : _arHeightCorrector->MeasureHeight();
  }

 private:
  void UpdateLocation();
  // The next fix is news wherever it lies: a receiver that holds its place at rest has nothing else to tell.
  void HearAnew() { _hearsAnew = true; }
  bool HasExternalReceiver() const;
  bool IsSecondOver();
  // Those whose timing is 0 are asked in real time, the others periodically.
  void CorrectWithGnssData(const GnssData& fix, bool isRealTime);
  void CorrectArHeight();

  const Ref<IGnssManager> _gnssManager;
  const std::unique_ptr<PositionCorrector> _positionCorrector;
  const std::unique_ptr<DirectionCorrector> _directionCorrector;
  const std::unique_ptr<ArHeightCorrector> _arHeightCorrector;
  const std::unique_ptr<GnssHeightCorrector> _gnssHeightCorrector;
  const Ref<TrackingWatch> _tracking;
  const Ref<PhoneLocator> _phoneLocator;
  std::vector<Subscription> _subscriptions;
  Ref<Component> _host;  // runs the timer
  bool _isPaused = true;
  double _previousLatitude = 0, _previousLongitude = 0, _previousMeasuredAt = 0;  // of the correctors' last fix
  bool _hearsAnew = true;
  bool _isFixWaiting = false;                                     // it came since the last second's corrections
  double _lastPeriod = -std::numeric_limits<double>::infinity();  // monotonic seconds
  double _lastLookDown = _lastPeriod;
  std::shared_ptr<const DebugState> _debugState = std::make_shared<DebugState>();
  bool _isAutoVerticalDriftAdjustmentEnabled = false;
  bool _isGnssElevationEnabled = false;
};

struct CorrectorsOrchestratorFactory {
  static std::shared_ptr<LocationCorrectorsOrchestrator> Create(
      IGnssManager* gnssManager, const std::shared_ptr<ITimeMachine>& timeMachine,
      const std::shared_ptr<IAntennaOffsetDetector>& antennaOffsetDetector, IUserLocationManager* userLocationManager,
      ISceneManager* sceneManager, INtpProvider* ntpProvider,
      ISpatialIntersectionDetector* spatialIntersectionDetector);
};

}  // namespace plom
