// When the scene is loaded, and where: after a calibration, for another company, and where the user has come too far
// from its middle.
#pragma once

#include "CalibrationResult.h"
#include "MainScenePart.h"
#include "SceneManager.h"

namespace plom {

class SceneLoading : public MainScenePart {
 public:
  void OnFirstFrame() override;

  // Where the scene begins that is loaded next.
  void BeginAt(const CalibrationResult& result) { _startSceneLocation = result; }
  void BeginAtUser();  // the same, where the user is now: other records and other terrain lie there, too

  void LoadScene();
  void ShowScene();   // with the records of the active company; without any calibration the map is all there is
  void LeaveScene();  // nothing that is under way brings it back
  void CleanScene();
  void DisableScene() { _sceneManager->DisableScene(); }
  void EnableScene() { _sceneManager->EnableScene(); }

  // Puts the user there: the scene moves, or loads anew where it does not reach.
  void UpdateUserLocation(const GeoCoordinate& newLocation);
  void ReloadSceneInLocation(const GeoCoordinate& newLocation, double azimuth);
  void ReloadSceneAtUser();
  // The correctors found the user too far away to move the scene: it loads anew there, at once or on return to it.
  void UpdateSceneLocation(const GeoCoordinate& newCoordinate);
  void ReloadSceneAtCorrectedPlace();

  // Hands the terrain's source on from the options; true when it is another one than before.
  bool ElevationProviderUpdated();

 private:
  Routine LoadAndReport(SceneLoadRequest request);
  void ResumeLocationCorrections();
  Routine RequestSceneReload();
  void PlaceNextScene(const GeoCoordinate& userLocation, double azimuth);
  void FollowClimb() const;
  void UpdateElevationProvider();

  Ref<SceneManager> _sceneManager;
  Ref<class UserLocationManager> _userLocationManager;
  CalibrationResult _startSceneLocation;
  GeoCoordinate _reloadSceneCoordinate;
  RoutineHandle _loadingScene;
  RoutineHandle _requestingReload;
};

}  // namespace plom
