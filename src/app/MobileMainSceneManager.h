// The application's top level: one state machine that signs the device in, places the scene and opens every screen. The
// machine does no work itself; its table (MainSceneTable.cpp) names the actions below and those of the parts beside it.
#pragma once

#include "ApplicationOptionsManager.h"
#include "CalibrationResult.h"
#include "INotificationManager.h"
#include "MainSceneStates.h"
#include "SceneManager.h"
#include "TransitionTableFsm.h"

namespace plom {

class MobileMainSceneManager : public Component {
 public:
  using State = MainSceneState;
  using Event = MainSceneEvent;

  MobileMainSceneManager();

  State CurrentState() const { return _fsm.GetCurrentState(); }
  // Nothing is being made or measured: what a finger meets is to be looked at.
  bool IsLookingAround() const;
  void TriggerEvent(Event event) { _fsm.TriggerEvent(event); }
  const std::shared_ptr<ApplicationOptionsManager>& Options() const { return _applicationOptionsManager; }
  ApplicationOptionsViewModel CurrentOptions() const { return _applicationOptionsManager->GetOptions(); }
  // Where the scene begins that is loaded next.
  void BeginAt(const CalibrationResult& result);
  // Puts the user there: the scene moves, or loads anew where it does not reach.
  void UpdateUserLocation(const GeoCoordinate& newLocation);
  void ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth);
  void CleanScene();
  // The correctors found the user too far away to move the scene: it loads anew there, at once or on return to it.
  void UpdateSceneLocation(const GeoCoordinate& newCoordinate);

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;
  void OnQuit() override;

 private:
  using Fsm = TransitionTableFsm<Event, State, MobileMainSceneManager>;
  void DescribeStates();
  void DescribeRows();
  void DescribeGlobalActions();
  void ListenToOptions();

  // Options.
  void LoadOptionsAfterSelection();
  void ReloadOptions();
  void SynchronizeOptions();
  void InstantiateObjectsRelatedOptions() {}  // what follows the options is there from the start
  void UpdateRelationsAfterOptionsLoaded();
  void ChangeFixedHeightMode();

  void Dispatch();  // to the scene or the map, as the user has chosen
  bool IsFirstCalibrationWasDone() const;

  // The scene.
  void InitSurfaceOffsetRelatedData();
  void LoadScene();
  Routine LoadAndReport(SceneLoadRequest request);
  void LeaveScene();  // nothing that is under way brings it back
  void DisableScene() { _sceneManager->DisableScene(); }
  void EnableScene() { _sceneManager->EnableScene(); }
  void ShowScene();  // with the records of the active company; without any calibration the map is all there is
  void ResumeLocationCorrections();
  static Routine RequestSceneReload(MobileMainSceneManager* main);
  void ReloadSceneAtCorrectedPlace();
  void ReloadSceneAtUser();
  void KeepCorrectedPlace();  // for the next load: other records and other terrain lie there, too
  void PlaceNextScene(const GeoCoordinate& userLocation, double azimuth);
  bool ElevationProviderUpdated();
  void UpdateElevationProvider();

  Fsm _fsm;
  const LogPtr _log;
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<SceneManager> _sceneManager;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  CalibrationResult _startSceneLocation;
  GeoCoordinate _reloadSceneCoordinate;
  RoutineHandle _loadingScene;
  RoutineHandle _requestingReload;
};

}  // namespace plom
