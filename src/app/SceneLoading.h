// Loads the scene: after a calibration, for another company, and if the user is too far away from the loaded area.
#pragma once

#include "CalibrationResult.h"
#include "MainScenePart.h"
#include "SceneManager.h"

namespace plom {

class SceneLoading : public MainScenePart {
 public:
  void OnFirstFrame() override;

  // Sets the location for the next LoadScene().
  void SetStartLocation(const CalibrationResult& result) { _startSceneLocation = result; }
  void SetStartLocationToUser();  // like SetStartLocation(), with the user's current location

  void LoadScene();
  void ShowScene();   // loads it if necessary. Opens the map instead if there was no calibration yet
  void LeaveScene();  // like CleanScene(), but also cancels requested reloads and hides the markers
  void CleanScene();  // clears the scene and stops loading it
  void DisableScene() { _sceneManager->DisableScene(); }
  void EnableScene() { _sceneManager->EnableScene(); }

  // Moves the scene so that the user is at the new location. If that is outside the loaded area, reloads the scene
  // there, provided that the current state allows it.
  void UpdateUserLocation(const GeoCoordinate& newLocation);
  void ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth);
  void ReloadSceneAtUser();
  // Reloads the scene at this location as soon as the scene or the map is open. Called if the location correctors find
  // that the user is too far away from the loaded area.
  void UpdateSceneLocation(const GeoCoordinate& newCoordinate);
  void ReloadSceneAtCorrectedPlace();

  // Sets the source of the terrain from the options. Returns true if it has changed.
  bool ElevationProviderUpdated();

 private:
  Routine LoadSceneAndNotify(SceneLoadRequest request);
  void ResumeLocationCorrections();
  Routine RequestSceneReload();
  void SetStartLocation(const GeoCoordinate& userLocation, double azimuth);
  void CorrectStoredUserHeight() const;
  void UpdateElevationProvider();  // reloads the scene if ElevationProviderUpdated(), but only in the state Scene

  Ref<SceneManager> _sceneManager;
  Ref<class UserLocationManager> _userLocationManager;
  CalibrationResult _startSceneLocation;
  GeoCoordinate _reloadSceneCoordinate;
  RoutineHandle _sceneLoadingRoutine;
  RoutineHandle _reloadRequestRoutine;
};

}  // namespace plom
