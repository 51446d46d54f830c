// The states of the whole application and everything that can happen to it. The numbers are in the log.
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

// What may go on in a state. MainSceneTable.cpp says it beside each; whoever wants to know asks MobileMainSceneManager.
enum class Activity {
  Loading,             // the scene anew, where the user has gone
  Correcting,          // the scene's place, by the receiver and by tracking
  SelectingObjects,    // what a finger meets is shown
  EditingRecords,      // from the card of what is selected
  ViewingScene,        // through the camera, with what lies in the street
  ViewingRemotePlace,  // where a picture was taken, not where the phone is
  Leaving              // for another team, or because the sign-in has ended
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
