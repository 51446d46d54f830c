// Finds out where the user stands and which way the camera looks: he confirms his place on a map and turns it until it
// lies as the street does, or walks a straight line with a good receiver.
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
  // For the accuracy bubbles; without them there are none.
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

// On the screen's root.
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

  // What the application does: these two, in this order. Each service is an std::invalid_argument when missing.
  void Init(const CalibrationServices& services);
  void StartCalibration(bool isFirstCalibration);
  void UpdateDebugState(std::shared_ptr<const DebugState> state) { Controller->UpdateDebugState(std::move(state)); }
  State CurrentState() const { return _fsm.GetCurrentState(); }

  // What the user does.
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
  Event GetCalibrationEvent() const;
  void ReadMapOptions();

  void TellStart(const GeoCoordinate& place);
  void Begin(const GeoCoordinate& place, float azimuth);
  Routine FollowPhone();
  Routine FollowSteps();
  void FollowTo(const GnssData& fix);
  void StickToGps(const GnssData& fix);
  bool IsMapShown() const;
  void Find(const GeoCoordinate& place, float azimuth, bool isPlaceKnown);
  void GoTo(const GeoCoordinate& target, float azimuth);
  void RenderCalibrationMap(const GeoCoordinate& location, float azimuth);
  void UpdateApproximatePlace(const GeoCoordinate& place);
  void RebuildMap();
  GeoCoordinate PlaceOfUser(const GnssData& fix) const;
  GeoCoordinate PlaceOfUser(const GnssData& fix, double heading) const;
  float MapTurn() const;  // degrees

  void TellOfReceiver();
  void DirectionDetected(double azimuth, const GnssData& fix);
  Routine AskAgainOnceTracking();
  bool IsConfirmedByPhone() const;
  void CalibrationFinished();
  void FinishCalibration();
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
  MapPositionPtr _mapPositionController;  // of the map now drawn
  GeoCoordinate _currentApproximateCoordinates;
  bool _isFirstCalibration = true;
  bool _isMapTouched = false;  // by the user: until then it follows the phone
  bool _isPlaceKnown = false;  // that lies in the map's middle: by the user, the phone, or a scene that can be trusted
  bool _isWorthMoreThanFix = false;  // by the scene or by the user's hand: only a fix far from it leads away
  struct Standing {
    GeoCoordinate Place;
    Vector3 PositionWithoutJumps;
  };
  std::optional<Standing> _confirmed;  // from where he steps aside
  RoutineHandle _askingAgain;
  double _receiverHeardAt = 0;  // the clock's monotonic seconds
  PersistentWarning _ofReceiver;
  double _azimut = 0;  // what the walk has found, as the next
  GeoCoordinate _walkedTo;
  CalibrationResult _calibrationResult;
};

// The whole screen.
void BuildCalibrationScreen(SceneObject& root);

}  // namespace plom
