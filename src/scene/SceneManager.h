// Owns the scene's frame on the Earth and loads what stands in it, again as the user walks on.
#pragma once

#include "GroundLift.h"
#include "ILandscapeApiFacade.h"
#include "ILoaderController.h"
#include "INotificationManager.h"
#include "ISceneManager.h"
#include "LandscapeProvider.h"
#include "PlacemarksManager.h"
#include "RepeatedFailures.h"
#include "SceneTags.h"
#include "Task.h"

namespace plom {

class SceneManager : public Component, public ISceneManager, public IEllipsoidDataDetector {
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
  void EnableScene() override;
  void DisableScene() override;
  bool IsSceneRootActive() const override { return _sceneRoot->IsActiveSelf(); }
  int GetPlacemarksLoadingRadius() const override { return _placemarksManager->GetPlacemarksLoadingRadius(); }
  LandscapeProvider& GetLandscapeProvider() const { return *_landscape; }

  ISurface& GetLandscape() const override { return *_landscape; }
  IEllipsoidDataDetector& GetEllipsoid() const override { return const_cast<SceneManager&>(*this); }
  Event<>& GetOnSurfaceModeChanged() override { return _onSurfaceModeChanged; }
  float GetFlatGround() const override { return _landscape->FlatLevel() - _landscapeRelatedRoot->Position().y; }
  float HeightAboveShownGround(const Vector3& point) const override;
  float HeightAboveTrueGround(const Vector3& point) const override;
  Vector3 PointOf(const GeoCoordinate& coordinate) const override;
  std::shared_ptr<void> HoldRelief() override;

  SceneObject& GetSceneRootContainer() const override { return *_sceneRoot; }
  SceneObject& GetLandscapeRelatedRootContainer() const override { return *_landscapeRelatedRoot; }
  SceneObject& GetEllipsoidalRootContainer() const override { return *_ellipsoidalRoot; }
  SceneObject& GetEllipsoidalPlacemarksContainer() const override { return *_ellipsoidalPlacemarksRoot; }
  SceneObject& GetLandscapeRelatedPlacemarksContainer() const override { return *_landscapeRelatedPlacemarksRoot; }
  SceneObject& GetProjectionsContainer() const override { return *_projectionsRoot; }
  SceneObject& GetTagsRootContainer() const override { return *_tagsRoot; }
  SceneObject& GetEllipsoidalBimContainer() const override { return *_ellipsoidalBimRoot; }
  SceneObject& GetLandscapeRelatedBimContainer() const override { return *_landscapeRelatedBimRoot; }
  Vector3 GetSceneRootPosition() const override { return _sceneRoot->Position(); }
  Quaternion GetSceneRootGlobalRotation() const override { return _sceneRoot->Rotation(); }
  float GetSceneRootRotation() const override { return _sceneRoot->Euler().y; }

  void SetSceneRootHorizontalPosition(const Vector3& position) override;
  void RotateSceneRoot(float deltaDegrees) override;
  void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) override;
  void TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) override;
  void TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) override;
  void LiftSceneRoot(float metres) override;
  Routine LiftSceneRootWithAnimation(float metres) override;
  void LiftEllipsoidalRoot(float metres) override;
  Routine LiftEllipsoidalRootWithAnimation(float metres) override;

  float MeasureGround(float metresBelowCamera) override;
  float GetVerticalDrift(float expectedHeightMetres) const override;
  void UpdateSurfaceOffset(float metres) override;
  void OnGnssModeChanged(GnssMode mode) override;
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override;
  // Then only the GNSS height moves what is placed by ellipsoidal height.
  bool IsGnssHeightUsed() const { return _gnssMode == GnssMode::ExternalOnly && _isGnssHeightEnabled; }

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
  bool IsSurfaceFlat() const override { return _isSurfaceFlat; }
  void SetLandscapeMode(bool showRelief) override;
  void ToggleLandscapeMode() override { SetLandscapeMode(!_isReliefChosen); }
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
  TexturePtr GetTagImage(TagType type) const override { return _tags->Icons.at(type); }

  double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const override;
  Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;  // of the ellipsoid

 private:
  RoutineOf<bool> LoadScene(SceneLoadRequest request, std::shared_ptr<void> overlay);
  void TellFailure(const std::exception_ptr& failure);
  // The terrain, and how high it lies; false without the terrain.
  RoutineOf<bool> LoadGround(std::string companySlug, GeoCoordinate location);
  void ShowReliefAsAsked();
  // What the terrain knows at the camera, and how high the true ground lies in the world where the scene began.
  GroundLift::Terrain TerrainAtUser() const;
  float StartLevel() const { return _landscape->FlatLevel() - _groundLift.Climbed(); }
  void FollowGround();
  void PlaceSceneRoot(float azimuth, const Vector3& initialUserPosition, const Vector3& initialUserRotationAngles);
  void KeepUserRotation();
  Routine LiftWithAnimation(float metres, void (SceneManager::*lift)(float));
  // Metres of the ground above the ellipsoid, by the service, else by the terrain; none when nobody knows.
  RoutineOf<std::optional<float>> FindEllipsoidalHeight(std::string companySlug, GeoCoordinate coordinate);
  void PlaceEllipsoid(std::optional<float> groundHeight);
  void SetEllipsoidalHeight(float metres);
  std::optional<float> CurvatureDropAt(const Vector3& worldPoint) const;

  void WatchUser(bool hasPlacemarks);
  void CheckAutoLoad();
  Routine LoadWhatIsMissing(bool needsPlacemarks);
  Routine Preload();
  // Again after a while if it fails, until the next load.
  void LoadTags(std::string companySlug, std::string teamSlug, GeoCoordinate location);
  Routine AskForTags(std::string companySlug, std::string teamSlug, GeoCoordinate location);

  std::shared_ptr<const ILandscapeApiFacade> _landscapeApiFacade;
  Ref<LandscapeProvider> _landscape;
  Ref<PlacemarksManager> _placemarksManager;
  Ref<SceneTags> _tags;
  Ref<class BimModelsLoader> _bimModelsLoader;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  Ref<SceneObject> _sceneRoot, _ellipsoidalRoot, _ellipsoidalPlacemarksRoot, _ellipsoidalBimRoot, _landscapeRelatedRoot,
      _landscapeRelatedPlacemarksRoot, _tagsRoot, _projectionsRoot, _landscapeRelatedBimRoot;
  RoutineHandle _loadingTags;
  Event<> _onSurfaceModeChanged;
  SceneMode _projectionsMode = SceneMode::SmartProjections;
  ProjectionType _projectionType = ProjectionType::Dashed;
  bool _isProjectionAutosizeEnabled = false;
  SurfaceShadingType _surfaceShadingType = SurfaceShadingType::Plain;
  bool _showOutlines = false;
  RenderMode _renderMode = RenderMode::TransparentMode;
  SurfaceGridMode _surfaceGridMode = SurfaceGridMode::None;
  bool _isSurfaceFlat = true;
  bool _isReliefChosen = false;
  std::weak_ptr<void> _reliefHold;
  bool _isClearScene = true;
  bool _hasPlacemarks = false;        // the last load brought them
  GeoCoordinate _lastTriedAt;         // where the user was when a load ended
  bool _hadWholeTerrain = false;      // then; else some that lies underground passes for standing above it
  bool _isGroundHeightKnown = false;  // else what has an absolute height stands wrong
  GroundLift _groundLift;
  float _ellipsoidalHeight = 0;  // local metres of the ellipsoid, before the surface offset
  float _surfaceOffset = 0;
  GnssMode _gnssMode = GnssMode::Internal;
  bool _isGnssHeightEnabled = false;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  LogPtr _log;
  RepeatedFailures _failures;
};

}  // namespace plom
