// Owns the scene's frame on the Earth and loads what stands in it, again as the user walks on.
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
  // Asked for terrain and heights.
  explicit SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade);

  Ref<ILoaderController> Loader;              // shown while a scene loads; may be none
  SceneTags& Tags() const { return *_tags; }  // to be given their template

  void OnCreated() override;
  void OnFirstFrame() override;

  // What did not come leaves a log entry, and the rest stands.
  RoutineOf<bool> LoadSceneAfterProcessesStop(SceneLoadRequest request) override;
  void CleanScene() override;
  // Ends the load in progress and the watch over the user's way, too.
  void StopAndCleanScene();
  bool IsClearScene() const override { return _isClearScene; }
  // Nobody knows how high the ground lies, and something with an absolute height stands round the place: perhaps high
  // in the air.
  bool IsGroundUnknownNear(const GeoCoordinate& place) const;
  void EnableScene() override;
  void DisableScene() override;
  bool IsSceneRootActive() const override { return GetSceneRootContainer().IsActiveSelf(); }
  int GetPlacemarksLoadingRadius() const override { return _placemarksManager->GetPlacemarksLoadingRadius(); }

  SceneMode GetCurrentProjectionsMode() const override { return _projectionsMode; }
  void ChangeProjectionMode(SceneMode mode) override;
  ProjectionType GetCurrentProjectionType() const override { return _projectionType; }
  void ChangeProjectionType(ProjectionType type) override;
  bool GetCurrentAutosizeProjectionState() const override { return _isProjectionAutosizeEnabled; }
  void ChangeProjectionAutosize(bool isEnabled) override { _isProjectionAutosizeEnabled = isEnabled; }
  SurfaceShadingType GetCurrentSurfaceShadingType() const override { return _surfaceShadingType; }
  void ChangeSurfaceShadingType(SurfaceShadingType type) override;
  bool GetShowOutlines() const override { return _showOutlines; }
  void ChangeOutlinesVisiblity(bool isVisible) override;
  RenderMode GetCurrentRenderMode() const override { return _renderMode; }
  void SetRenderMode(RenderMode mode, bool justForUnderground) override;
  bool IsSurfaceFlat() const override { return !IsReliefShown(); }
  void SetLandscapeMode(bool showRelief) override { ChooseRelief(showRelief); }
  void ToggleLandscapeMode() override { SetLandscapeMode(!IsReliefChosen()); }
  SurfaceGridMode GetCurrentSurfaceGridMode() const override { return _surfaceGridMode; }
  void SetSurfaceGridMode(SurfaceGridMode mode) override;
  MeasurementSystem GetMeasurementUnits() const override { return _measurementSystem; }
  void SetMeasurementUnits(MeasurementSystem system) override { _measurementSystem = system; }

  void CreateTag(const TagPtr& tag, const GeoCoordinate& tagLocation, const GeoCoordinate& originLocation) override {
    _tags->Create(tag, tagLocation, originLocation);
  }
  Ref<TagPreviewController> GetTagById(const Guid& tagId) const override { return _tags->Find(tagId); }
  void RemoveTagFromScene(const Guid& tagId) override { _tags->RemoveFromScene(tagId); }
  void RemoveTag(const Guid& tagId) override { _tags->Remove(tagId); }
  void ReloadTags() override;
  TexturePtr GetTagImage(TagType type) const override { return _tags->Icons.at(type); }

 private:
  RoutineOf<bool> LoadScene(SceneLoadRequest request, std::shared_ptr<void> overlay);
  void TellFailure(const std::exception_ptr& failure);
  // The terrain, and how high it lies; false without the terrain.
  RoutineOf<bool> LoadGround(SceneLoad load, GeoCoordinate location);
  // Metres of the ground above the ellipsoid, by the service, else by the terrain; none when nobody knows.
  RoutineOf<std::optional<float>> FindEllipsoidalHeight(SceneLoad load, GeoCoordinate coordinate);
  // Yields whether all of them stand. Where just what is known does, the search goes on until the next load.
  RoutineOf<bool> ShowPlacemarks(SceneLoad load, std::vector<Guid> layers, bool isQuiet = false);
  // Whether heights have been set right by decimetres since the placemarks were built.
  bool AreHeightsOutOfDate() const;

  void WatchUser();
  void CheckAutoLoad();
  Routine LoadWhatIsMissing(bool needsPlacemarks);
  Routine Preload();
  Routine JudgeAnew();  // how deep things are, and what is hidden underground
  // Again after a while if it fails, until the next load.
  void LoadTags(const SceneLoad& load);
  Routine ReadTagsUntilSettled();
  Routine AskForTags(SceneLoad load);

  Ref<PlacemarksManager> _placemarksManager;
  Ref<SceneTags> _tags;
  Ref<class BimModelsLoader> _bimModelsLoader;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  SceneLoad _load;  // the newest one of all round the user
  RoutineHandle _loadingTags, _settlingTags;
  bool _areTagsOnTheWay = false;  // asked for, and neither come nor failed yet
  SceneMode _projectionsMode = SceneMode::SmartProjections;
  ProjectionType _projectionType = ProjectionType::Dashed;
  bool _isProjectionAutosizeEnabled = false;
  SurfaceShadingType _surfaceShadingType = SurfaceShadingType::Plain;
  bool _showOutlines = false;
  RenderMode _renderMode = RenderMode::TransparentMode;
  SurfaceGridMode _surfaceGridMode = SurfaceGridMode::None;
  bool _isClearScene = true;
  bool _hadWholeTerrain = false;      // when a load ended; else some that lies underground passes for standing above it
  bool _isGroundHeightKnown = false;  // else what has an absolute height stands wrong
  double _judgedAt = 0;               // when the newest placemarks began to be built: monotonic seconds
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  LogPtr _log;
  FailureLogThrottle _failures;
};

}  // namespace plom
