// Finds the user's position and the camera's heading. The user confirms the position on a map and turns the map until
// it matches the street, or walks a straight line with a good receiver.
#pragma once

#include "BaseApplicationOptionsManager.h"
#include "CalibrationMenuController.h"
#include "CalibrationMenuOptionsController.h"
#include "CalibrationResult.h"
#include "IUserLocationManager.h"
#include "PersistentWarning.h"
#include "TransitionTableFsm.h"

namespace plom {

struct CalibrationServices {
  std::shared_ptr<ITimeMachine> TimeMachine;
  std::shared_ptr<IAntennaOffsetDetector> AntennaOffsetDetector;
  std::shared_ptr<BaseApplicationOptionsManager> ApplicationOptionsManager;
  std::shared_ptr<const plom::DebugState> DebugState;
  // Optional: only the bubbles that show the receiver's accuracy need these two services.
  LocationCorrectorsOrchestratorWrapper* LocationCorrectors = nullptr;
  std::shared_ptr<plom::GnssBubbleStateController> GnssBubbleStateController;
};

enum class CalibrationStep : std::uint8_t {
  Idle = 0,
  MapPositionCalibration = 1,
  Exit = 2,
  WalkDirectionCalibration = 3,
  PlomDirectionCalibration = 5
};
PLOM_DESCRIBE_ENUM(CalibrationStep, Idle, MapPositionCalibration, Exit, WalkDirectionCalibration,
                   PlomDirectionCalibration)

enum class CalibrationEvent : std::uint8_t {
  PositionsConfirmed,
  CalibrationFinished,
  CalibrationSkiped,
  PositionCalibration,
  PlomDirectionCalibration,
  WalkDirectionCalibration
};
PLOM_DESCRIBE_ENUM(CalibrationEvent, PositionsConfirmed, CalibrationFinished, CalibrationSkiped, PositionCalibration,
                   PlomDirectionCalibration, WalkDirectionCalibration)

using CalibrationFinishedEvent = Event<const CalibrationResult&>;
using CalibrationCanceledEvent = Event<>;

// Controls the steps of the calibration, from the map to the result. Component of the screen's root object.
class MobileCalibrationManager : public Component {
 public:
  using State = CalibrationStep;
  using Event = CalibrationEvent;

  MobileCalibrationManager();

  int ZoomLvl = 19;
  Ref<CalibrationMenuController> Controller;
  Ref<plom::CalibrationMenuOptionsController> CalibrationMenuOptionsController;

  CalibrationFinishedEvent OnCalibrationFinished;
  CalibrationCanceledEvent OnCalibrationCanceled;

  // The application calls Init() first, then StartCalibration(). Init() throws std::invalid_argument if TimeMachine,
  // AntennaOffsetDetector or ApplicationOptionsManager is missing.
  void Init(const CalibrationServices& services);
  void StartCalibration(bool isFirstCalibration);
  void UpdateDebugState(std::shared_ptr<const DebugState> state) { Controller->UpdateDebugState(std::move(state)); }
  State CurrentStep() const { return _fsm.GetCurrentState(); }

  // Called when the user taps a button.
  void ConfirmPositionButtonClicked();
  void DoneButtonClicked();
  void GpsButtonClicked();
  void DefaultCoordinatesButtonClicked();
  void SkipButtonClicked();
  void GoToPositionCalibration() { TriggerEvent(Event::PositionCalibration); }
  void GoToPlomDirectionCalibration() { TriggerEvent(Event::PlomDirectionCalibration); }
  void GoToWalkDirectionCalibration() { TriggerEvent(Event::WalkDirectionCalibration); }
  void CloseButtonClicked() { OnCalibrationCanceled.Invoke(); }

  void OnDisabled() override;

 private:
  using Fsm = TransitionTableFsm<Event, State, MobileCalibrationManager>;

  void BuildStateMachine();
  void TriggerEvent(Event event) { _fsm.TriggerEvent(event, false); }
  Event GetCalibrationEvent() const;  // returns the event that starts the first step
  void ApplyMapProviderOption();

  void SendStartTelemetry(const GeoCoordinate& position);
  void ShowStartPosition(const GeoCoordinate& position, float azimuth);
  Routine MoveMapToBetterFixes();
  Routine MoveMapWithUser();
  void RestartPath();  // when tracking works, MoveMapWithUser() starts a new path at the map's centre
  void MoveMapIfFixBetter(const GnssData& fix);
  void StickToGps(const GnssData& fix);  // moves the map to the fix, also after a touch
  bool IsMapShown() const;
  void ShowPositionOnMap(const GeoCoordinate& position, float azimuth, bool isUserPositionKnown);
  void MoveMapTo(const GeoCoordinate& target, float azimuth);
  void RenderCalibrationMap(const GeoCoordinate& location, float azimuth);
  void ShowApproximatePosition(const GeoCoordinate& position);
  void ConfirmCentre();
  void RebuildMap();
  GeoCoordinate PhonePosition(const GnssData& fix) const;
  GeoCoordinate PhonePosition(const GnssData& fix, double heading) const;
  float MapRotation() const;  // degrees

  void UpdateReceiverNotice();
  void FinishWithWalkResult(double azimuth, const GnssData& fix);
  Routine NotifyWhenTrackingWorks();
  bool IsPositionConfirmedByFix() const;
  bool HasMapFollowedUser() const;
  void CalibrationFinished();  // stores the result, and starts the step Exit
  void FinishCalibration();    // reports the result. Called when the step Exit starts
  GeoCoordinate GetPosition() const;
  double GetAzimut() const;

  const LogPtr _log;
  Fsm _fsm;
  CalibrationServices _services;
  Ref<IGnssManager> _gnssManager;
  Ref<IUserLocationManager> _userLocationManager;
  GnssMode _gnssMode = GnssMode::Internal;
  DirectionCalibration _directionCalibration = DirectionCalibration::Walk;
  MapProvider _mapProvider = MapProvider::ArcGis;
  std::optional<Guid> _customMapProvider;
  MapPositionPtr _mapPositionController;         // converts coordinates of the current map
  GeoCoordinate _currentApproximateCoordinates;  // centre of the circle on the map
  bool _isFirstCalibration = true;
  bool _isCentreConfirmed = false;    // by a touch or a button. If true, MoveMapToBetterFixes() does not move the map
  bool _isUserPositionKnown = false;  // the map's centre comes from the user, a fix or a reliable scene
  // true if the map's centre comes from the scene or the user. Then, MoveMapToBetterFixes() ignores nearby fixes
  bool _isPositionBetterThanFix = false;
  struct PathStart {
    GeoCoordinate MapCentre;
    Vector3 PositionWithoutJumps;
  };
  std::optional<PathStart> _pathStart;  // start of the path by which MoveMapWithUser() moves the map
  double _pathRestartedAt = 0;          // monotonic seconds; tracking may start to work later
  RoutineHandle _trackingNotificationRoutine;
  double _receiverLastConnectedAt = 0;  // monotonic seconds
  PersistentWarning _receiverNotice;
  double _azimut = 0;  // camera's heading, found by the walk
  GeoCoordinate _positionAfterWalk;
  CalibrationResult _calibrationResult;
};

// Creates all objects of the calibration screen.
void BuildCalibrationScreen(SceneObject& root);

}  // namespace plom
