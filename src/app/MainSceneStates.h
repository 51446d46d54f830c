// The states and events of the application's main state machine. Their names are in the log.
#pragma once

#include "Describe.h"

namespace plom {

enum class MainSceneState {
  Authentication,
  LocalAuthentication,
  StartStateDispatcher,
  Calibration,
  AdjustCalibration,
  Scene,
  Map,
  DataCollection,
  AddingNewCompanyAtTheScene,
  AddingNewCompanyAtTheCalibration,
  Reporting,
  StreetView,
  PitView,
  RealityCapture
};
PLOM_DESCRIBE_ENUM(MainSceneState, Authentication, LocalAuthentication, StartStateDispatcher, Calibration,
                   AdjustCalibration, Scene, Map, DataCollection, AddingNewCompanyAtTheScene,
                   AddingNewCompanyAtTheCalibration, Reporting, StreetView, PitView, RealityCapture)

// Activities that a state may allow. MainSceneTable.cpp lists them for each state, and MobileMainSceneManager::Allows()
// checks if an activity is allowed now.
enum class Activity {
  Loading,             // reloading the scene when it is moved to a distant location
  Correcting,          // correcting the scene automatically, by receiver and tracking
  SelectingObjects,    // by a tap, which opens the object's card
  EditingRecords,      // on the card of the selected object
  ViewingScene,        // over the camera image
  ViewingRemotePlace,  // in a panorama, which may be far from the phone
  Leaving              // closing the screen for a new sign-in link, or if the server refuses the user
};

enum class MainSceneEvent {
  Authenticated,
  AuthenticationCanceled,
  CompanySelected,
  OptionsLoaded,
  Calibrated,
  AddingNewCompanyRequested,
  CanceledAddingNewCompany,
  CompanyAdded,
  OpenMapRequested,
  CloseMapRequested,
  AdjustCalibrationRequested,
  OpenAdjustCalibrationRequested,
  CloseAdjustCalibrationRequested,
  OpenStreetViewRequested,
  CloseStreetViewRequested,
  MapRequested,
  SceneRequested,
  SignInByDeepLinkRequested,
  SelectCompanyMenuRequested,
  RecalibrationRequested,
  SceneCalibrationCancelRequested,
  MapCalibrationCancelRequested,
  DataCollectionRequested,
  CloseDataCollectionRequested,
  ShowMainMenuRequested,
  HideMainMenuRequested,
  TagCreationRequested,
  CloseTagCreationRequested,
  InfoCardRequested,
  AdjustmentRequested,
  CloseInfoCardRequested,
  TagPreviewRequested,
  CloseTagPreviewRequested,
  TagUpdateRequested,
  TagPlacementRequested,
  SceneLayersMenuRequested,
  CloseSceneLayersMenuRequested,
  BimProgressDetailsRequested,
  CloseBimProgressDetailsRequested,
  PitViewRequested,
  PitViewConfigurationRequested,
  PitViewConfigurationFinished,
  PitViewMovementRequested,
  PitViewMovementFinished,
  DestroyPitViewRequested,
  DebugMenuRequested,
  ReportRequested,
  ExitReport,
  ReloadSceneRequested,
  ReloadSceneAfterChangeElevationProviderRequested,
  RealityCaptureRequested,
  CloseRealityCaptureMenu,
  SignInByDeviceIdRequested,
  SignOutRequested,
  LogConsoleSwitchRequested,
  DebugInfoSwitchRequested,
  CloseDebugMenuRequested,
  GnssInfoRequested,
  VisualizePlanesRequested,
  ExternalWithPrecissionGnssModeEnabled,
  ExternalWithPrecissionGnssModeDisabled,
  SurfaceHighlightRequested,
  CalibrationInfoRequested,
  UserLocationRequested,
  LocationCorrectionDebugStateChanged,
  IdentityRefused
};
PLOM_DESCRIBE_ENUM(MainSceneEvent, Authenticated, AuthenticationCanceled, CompanySelected, OptionsLoaded, Calibrated,
                   AddingNewCompanyRequested, CanceledAddingNewCompany, CompanyAdded, OpenMapRequested,
                   CloseMapRequested, AdjustCalibrationRequested, OpenAdjustCalibrationRequested,
                   CloseAdjustCalibrationRequested, OpenStreetViewRequested, CloseStreetViewRequested, MapRequested,
                   SceneRequested, SignInByDeepLinkRequested, SelectCompanyMenuRequested, RecalibrationRequested,
                   SceneCalibrationCancelRequested, MapCalibrationCancelRequested, DataCollectionRequested,
                   CloseDataCollectionRequested, ShowMainMenuRequested, HideMainMenuRequested, TagCreationRequested,
                   CloseTagCreationRequested, InfoCardRequested, AdjustmentRequested, CloseInfoCardRequested,
                   TagPreviewRequested, CloseTagPreviewRequested, TagUpdateRequested, TagPlacementRequested,
                   SceneLayersMenuRequested, CloseSceneLayersMenuRequested, BimProgressDetailsRequested,
                   CloseBimProgressDetailsRequested, PitViewRequested, PitViewConfigurationRequested,
                   PitViewConfigurationFinished, PitViewMovementRequested, PitViewMovementFinished,
                   DestroyPitViewRequested, DebugMenuRequested, ReportRequested, ExitReport, ReloadSceneRequested,
                   ReloadSceneAfterChangeElevationProviderRequested, RealityCaptureRequested, CloseRealityCaptureMenu,
                   SignInByDeviceIdRequested, SignOutRequested, LogConsoleSwitchRequested, DebugInfoSwitchRequested,
                   CloseDebugMenuRequested, GnssInfoRequested, VisualizePlanesRequested,
                   ExternalWithPrecissionGnssModeEnabled, ExternalWithPrecissionGnssModeDisabled,
                   SurfaceHighlightRequested, CalibrationInfoRequested, UserLocationRequested,
                   LocationCorrectionDebugStateChanged, IdentityRefused)

}  // namespace plom
