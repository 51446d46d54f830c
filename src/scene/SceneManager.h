// Loads the scene round the user: terrain, placemarks, tags and building models. Loads it again as the user walks on.
// It also stores the display settings of the scene.
#pragma once

#include "FailureLogThrottle.h"
#include "ILoaderController.h"
#include "INotificationManager.h"
#include "ISceneManager.h"
#include "PlacemarksManager.h"
#include "SceneReferenceFrame.h"
#include "SceneTags.h"
#include "Task.h"

namespace plom {

class SceneManager : public SceneReferenceFrame, public ISceneManager {
 public:
  // landscapeApiFacade provides the terrain and its heights.
  explicit SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade);

  Ref<ILoaderController> Loader;                   // overlay that is visible while a scene loads; may be null
  SceneTags& Tags() const { return *_sceneTags; }  // for example to set how markers are built

  void OnCreated() override;
  void OnFirstFrame() override;

  // If a part of the scene cannot be loaded, this function logs the failure and shows the other parts.
  RoutineOf<bool> LoadSceneAfterProcessesStop(SceneLoadRequest request) override;
  void CleanScene() override;
  // Like CleanScene(), but also stops the current load, and the automatic loads while the user walks.
  void StopAndCleanScene();
  bool IsClearScene() const override { return _isSceneCleared; }
  // True if the height of the ground above the ellipsoid is unknown, and the scene has objects with an absolute height:
  // building models anywhere, or placemarks near this location. These may be drawn much too high or too low.
  bool IsGroundHeightUnknownNear(const GeoCoordinate& location) const;
  void EnableScene() override;
  void DisableScene() override;
  bool IsSceneRootActive() const override { return GetSceneRootContainer().IsActiveSelf(); }
  int GetPlacemarksLoadingRadius() const override { return _placemarksManager->GetPlacemarksLoadingRadius(); }

  SceneMode GetCurrentProjectionsMode() const override { return _sceneMode; }
  void ChangeProjectionMode(SceneMode mode) override;
  ProjectionType GetCurrentProjectionType() const override { return _projectionType; }
  void ChangeProjectionType(ProjectionType type) override;
  bool IsProjectionAutosizeEnabled() const override { return _isProjectionAutosizeEnabled; }
  void ChangeProjectionAutosize(bool isEnabled) override { _isProjectionAutosizeEnabled = isEnabled; }
  SurfaceShadingType GetCurrentSurfaceShadingType() const override { return _surfaceShadingType; }
  void ChangeSurfaceShadingType(SurfaceShadingType type) override;
  bool AreOutlinesShown() const override { return _showOutlines; }
  void ChangeOutlinesVisiblity(bool isVisible) override;
  RenderMode GetCurrentRenderMode() const override { return _renderMode; }
  void SetRenderMode(RenderMode mode, bool justForUnderground) override;
  bool IsSurfaceFlat() const override { return !IsReliefShown(); }
  void SetLandscapeMode(bool showRelief) override { SetReliefChosen(showRelief); }
  void ToggleLandscapeMode() override { SetLandscapeMode(!IsReliefChosen()); }
  SurfaceGridMode GetCurrentSurfaceGridMode() const override { return _surfaceGridMode; }
  void SetSurfaceGridMode(SurfaceGridMode mode) override;
  MeasurementSystem GetMeasurementUnits() const override { return _measurementSystem; }
  void SetMeasurementUnits(MeasurementSystem system) override { _measurementSystem = system; }

  void CreateTag(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) override {
    _sceneTags->Create(tag, tagLocation, originLocation);
  }
  Ref<TagPreviewController> GetTagById(const Guid& tagId) const override { return _sceneTags->Find(tagId); }
  void RemoveTagFromScene(const Guid& tagId) override { _sceneTags->RemoveFromScene(tagId); }
  void RemoveTag(const Guid& tagId) override { _sceneTags->Remove(tagId); }
  void ReloadTags() override;
  TexturePtr GetTagImage(TagType type) const override { return _sceneTags->TagPictures.at(type); }

 private:
  RoutineOf<bool> LoadScene(SceneLoadRequest request, std::shared_ptr<void> loaderOverlay);
  void LogFailure(const std::exception_ptr& failure);
  // Loads the terrain and its height above the ellipsoid. Yields false if there is no terrain at the location.
  RoutineOf<bool> LoadGround(SceneLoad load, GeoCoordinate location);
  // Yields the height of the ground above the ellipsoid in metres: from the service, or else from the terrain. Yields
  // nullopt if neither knows it.
  RoutineOf<std::optional<float>> FindEllipsoidalHeight(SceneLoad load, GeoCoordinate coordinate);
  // Yields true if all placemarks were loaded and built. If cached placemarks are shown, this routine ends early with
  // false, and the request continues until the next load.
  RoutineOf<bool> ShowPlacemarks(SceneLoad load, std::vector<Guid> layers, bool isQuiet = false);
  // True if placemarks must be built again because heights were corrected. Always false in the first ten seconds after
  // the start of a build.
  bool AreHeightsOutOfDate() const;

  void StartAutoLoadTimer();
  // Called every second after a load. Starts the next load if data near the user is missing or heights have changed.
  void CheckAutoLoad();
  Routine LoadMissingData(bool needsPlacemarks);
  Routine PreloadScene();       // loads placemarks, tags and models round the user's current location
  Routine RebuildPlacemarks();  // after heights were corrected
  // Loads the tags near the load's centre. Repeats failed requests until the next load.
  void LoadTags(const SceneLoad& load);
  Routine ReloadTagsRepeatedly();
  Routine LoadTagsWithRetries(SceneLoad load);

  Ref<PlacemarksManager> _placemarksManager;
  Ref<SceneTags> _sceneTags;
  Ref<class BimModelsLoader> _bimModelsLoader;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  SceneLoad _newestLoad;  // of the whole scene, not of single layers
  RoutineHandle _tagLoadRoutine, _tagReloadRoutine;
  bool _isWaitingForTags = false;  // true until the first request for tags has succeeded or failed
  SceneMode _sceneMode = SceneMode::SmartProjections;
  ProjectionType _projectionType = ProjectionType::Dashed;
  bool _isProjectionAutosizeEnabled = false;
  SurfaceShadingType _surfaceShadingType = SurfaceShadingType::Plain;
  bool _showOutlines = false;
  RenderMode _renderMode = RenderMode::TransparentMode;
  SurfaceGridMode _surfaceGridMode = SurfaceGridMode::None;
  bool _isSceneCleared = true;
  // False if tiles of terrain were missing when the placemarks were last loaded. Underground objects may then count as
  // above the ground.
  bool _wasTerrainComplete = false;
  bool _isGroundHeightKnown = false;  // if false, objects with an absolute height may be at a wrong height
  double _lastBuildStartedAt = 0;     // start of the last build of placemarks, in monotonic seconds
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  LogPtr _log;
  FailureLogThrottle _logThrottle;
};

}  // namespace plom
