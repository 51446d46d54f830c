// The application's top level: one state machine that signs the device in, places the scene and opens every screen. The
// machine does no work itself; its table (MainSceneTable.cpp) names the actions below and those of LaterScreens.
#pragma once

#include "AntennaOffsetDetector.h"
#include "ApplicationOptionsManager.h"
#include "CalibrationResult.h"
#include "CompanySelectionMenuController.h"
#include "DeepLinkReceiver.h"
#include "EntryManager.h"
#include "LaterScreens.h"
#include "LocalAuthentication.h"
#include "LocationReport.h"
#include "PermissionScreenController.h"
#include "PositionAccuracyManager.h"
#include "SceneManager.h"
#include "TimeMachine.h"
#include "TransitionTableFsm.h"

namespace plom {

class MobileMainSceneManager : public Component, public LaterScreens {
 public:
  using State = MainSceneState;
  using Event = MainSceneEvent;

  MobileMainSceneManager();

  State CurrentState() const { return _fsm.GetCurrentState(); }
  void TriggerEvent(Event event) { _fsm.TriggerEvent(event); }
  const std::shared_ptr<ApplicationOptionsManager>& Options() const { return _applicationOptionsManager; }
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
  void Answer(Event event) override { TriggerEvent(event); }
  void ListenToOptions();

  // Sign-in and company.
  Routine Authorize();
  void CreatePermissionScreen();
  void HidePermissionScreen();
  void InitEntryManager(bool permissionsResult);
  EntryManager& StartEntryFlow(EntryManager::TaskType task);
  void StopAuthorization();
  void AddNewCompany();
  void StopAddingNewCompany() { StopAuthorization(); }
  void AlreadySignedOut();
  void AlreadySignedIn();
  void SignOut();
  void CreateCompanySelectionMenu(bool allowsToAddCompany, bool isClosable);
  void CreateClosableCompanyMenu() { CreateCompanySelectionMenu(true, true); }
  void DestroyCompaniesMenu();
  void ShowDisclaimer();
  void StoreCompanyChangedEvent();

  // Local authentication.
  void CheckDeviceAuthentication();
  void OnAuthResultReceived(AuthenticationStatus status);
  void ExitFromAuthentication();

  // Where the user is.
  void BuildPositioning();
  void GnssModeChanged();
  void UpdateAntennaOffsetDetectorSettings();
  void ResumeAccuracyDetection();
  void PauseAccuracyDetection();
  void StopGnssPositionUpdateInStreetViewMode();
  void StartGnssPositionUpdateInStreetViewMode();
  void StartLocationLog();
  void LogUserLocation();
  void ChangeTimeRate();
  void WriteGnssDataToLog();
  LocationReport DescribeLocation() const;

  // Options.
  void LoadOptionsAfterSelection();
  void ReloadOptions();
  void SynchronizeOptions();
  void InstantiateObjectsRelatedOptions() {}  // what follows the options is there from the start
  void UpdateRelationsAfterOptionsLoaded();
  ApplicationOptionsViewModel CurrentOptions() const { return _applicationOptionsManager->GetOptions(); }

  // Calibration.
  void Dispatch();
  void StartCalibration();
  void CalibrationFinished(const CalibrationResult& result);
  void DestroyCalibrationSystem();
  bool IsFirstCalibrationWasDone() const;
  void ValidSkipCalibration();
  void CheckCalibration();
  void AdjustCalibration() { TriggerEvent(Event::OpenAdjustCalibrationRequested); }

  // The scene.
  void InitSurfaceOffsetRelatedData();
  void LoadScene();
  Routine LoadAndReport(SceneLoadRequest request);
  void CleanScene();
  void ShowScene();
  static Routine RequestSceneReload(MobileMainSceneManager* main);
  void ReloadSceneAtCorrectedPlace();
  void ReloadSceneAtUser();
  void ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth);
  bool ElevationProviderUpdated();
  void UpdateElevationProvider();

  Fsm _fsm;
  const LogPtr _log;
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<GnssManager> _gnssManager;
  Ref<PositionAccuracyManager> _positionAccuracyManager;
  std::shared_ptr<AntennaOffsetDetector> _antennaOffsetDetector;
  std::shared_ptr<UserPositionAndRotationBuffer> _userPositionAndRotationBuffer;
  std::shared_ptr<TimeMachine> _timeMachine;
  Ref<SceneManager> _sceneManager;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  Ref<IdentityManager> _identityManager;
  Ref<LocalAuthentication> _localAuthentication;
  Ref<DeepLinkReceiver> _deepLinkReceiver;
  Ref<PermissionScreenController> _permissionScreenController;
  Ref<EntryManager> _entryManager;
  Ref<CompanySelectionMenuController> _companySelectionMenu;
  Ref<SceneObject> _disclaimer;
  Ref<SceneObject> _calibration;
  Vector3 _previousLoggedUserLocation{0};
  double _timeRepeatRateLogUserLocation = 1;  // seconds
  CalibrationResult _startSceneLocation;
  GeoCoordinate _reloadSceneCoordinate;
  RoutineHandle _authorizing;
  RoutineHandle _loadingScene;
  RoutineHandle _requestingReload;
};

}  // namespace plom
