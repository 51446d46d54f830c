// Calls the correctors of position, direction and height for each fix, or once a second. Once a second, it also
// measures the height above the ground by tracking. While tracking is lost, only the position is corrected.
#pragma once

#include "DirectionCorrector.h"
#include "HeightCorrectors.h"
#include "IGnssManager.h"
#include "ILocationCorrectorsOrchestrator.h"
#include "PositionCorrector.h"

namespace plom {

class LocationCorrectorsOrchestrator : public ILocationCorrectorsOrchestrator {
 public:
  // The scene must have the root object "DynamicObjects". Throws std::invalid_argument if an argument is null.
  LocationCorrectorsOrchestrator(IGnssManager* gnssManager, std::unique_ptr<PositionCorrector> positionCorrector,
                                 std::unique_ptr<DirectionCorrector> directionCorrector,
                                 std::unique_ptr<ArHeightCorrector> arHeightCorrector,
                                 std::unique_ptr<GnssHeightCorrector> gnssHeightCorrector);
  ~LocationCorrectorsOrchestrator() override { Stop(); }

  Event<> OnPositionMeasured;  // raised when a fix has given the user's position, even if the scene was right

  void Start() override;
  void Stop() override;
  void Resume() override {
    _isPaused = false;
    AcceptRepeatedPosition();  // because the scene may have been reloaded
  }
  void Pause() override { _isPaused = true; }
  void ChangeState(std::shared_ptr<const DebugState> state) override;
  void InitHeightCorrectionState(bool isAutoVerticalDriftAdjustmentEnabled, bool isGnssElevationEnabled) override;
  bool IsArHeightCorrectionEnabled() const override { return _isAutoVerticalDriftAdjustmentEnabled; }
  void OnAutoVerticalDriftAdjustmentEnabledChanged(bool isEnabled) override {
    _isAutoVerticalDriftAdjustmentEnabled = isEnabled;
    _arHeightCorrector->ForceNextCorrection();  // because the phone may have been on a pole until now
  }
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override {
    if (std::exchange(_isGnssElevationEnabled, isEnabled) != isEnabled) AcceptRepeatedPosition();
  }

  void OnCalibrated() { _arHeightCorrector->OnCalibrated(); }
  std::optional<PhoneHeight> MeasurePhoneHeight() {
    return _trackingWatch->IsTrackingLost() ? std::nullopt : _arHeightCorrector->MeasurePhoneHeight();
  }

 private:
  void UpdateLocation();
  // Uses the next fix even if it repeats the last position, as a receiver that does not move may do.
  void AcceptRepeatedPosition() { _acceptsRepeatedPosition = true; }
  bool HasExternalReceiver() const;
  bool RestartIntervalIfOver();
  // With isRealTime, calls only the correctors whose timing is 0, which run with each fix. Otherwise, calls the other
  // correctors, which run once a second.
  void CorrectWithGnssData(const GnssData& fix, bool isRealTime);
  void CorrectArHeight();

  const Ref<IGnssManager> _gnssManager;
  const std::unique_ptr<PositionCorrector> _positionCorrector;
  const std::unique_ptr<DirectionCorrector> _directionCorrector;
  const std::unique_ptr<ArHeightCorrector> _arHeightCorrector;
  const std::unique_ptr<GnssHeightCorrector> _gnssHeightCorrector;
  const Ref<TrackingWatch> _trackingWatch;
  const Ref<PhoneLocator> _phoneLocator;
  std::vector<Subscription> _subscriptions;
  Ref<Component> _host;  // owns the timer
  bool _isPaused = true;
  double _lastFixLatitude = 0, _lastFixLongitude = 0, _lastFixMeasuredAt = 0;  // of the last fix that was used
  bool _acceptsRepeatedPosition = true;
  bool _isFixPending = false;                                           // for the correctors that run once a second
  double _lastCorrectionAt = -std::numeric_limits<double>::infinity();  // monotonic seconds
  double _lastHeightCorrectionAt = _lastCorrectionAt;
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
