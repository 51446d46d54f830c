// Owns the scene's frame on the Earth and loads what stands in it, again as the user walks on.
#pragma once

#include "ILandscapeApiFacade.h"
#include "ILoaderController.h"
#include "INotificationManager.h"
#include "ISceneManager.h"
#include "LandscapeProvider.h"
#include "PlacemarksManager.h"
#include "Task.h"

namespace plom {

class SceneManager : public Component, public ISceneManager, public IEllipsoidDataDetector {
 public:
  // Asked for terrain and heights.
  explicit SceneManager(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade);

  Ref<ILoaderController> Loader;  // shown while a scene loads; may be none

  void OnCreated() override;
  void OnFirstFrame() override;

  // Yields whether terrain and placemarks came; what did not come leaves a log entry and the rest stands.
  Routine LoadSceneAfterProcessesStop(SceneLoadRequest request) override;
  void CleanScene() override;
  // Ends the load in progress and the watch over the user's way, too.
  void StopAndCleanScene();
  bool IsClearScene() const { return _isClearScene; }
  void EnableScene() override;
  void DisableScene() override;
  bool IsSceneRootActive() const override { return _sceneRoot->IsActiveSelf(); }
  int GetPlacemarksLoadingRadius() const override { return _placemarksManager->GetPlacemarksLoadingRadius(); }
  LandscapeProvider& GetLandscapeProvider() const { return *_landscape; }
  // Yields a float: metres of the ground above the ellipsoid, 0 with a warning when nobody knows.
  Routine GetEllipsoidalHeightAtPoint(std::string companySlug, GeoCoordinate coordinate);

  ISurface& GetLandscape() const override { return *_landscape; }
  IEllipsoidDataDetector& GetEllipsoid() const override { return const_cast<SceneManager&>(*this); }
  bool IsSurfaceFlat() const override { return _isSurfaceFlat; }
  void SetLandscapeMode(bool showRelief) override;
  void ToggleLandscapeMode() override;
  void SetSurfaceGridMode(SurfaceGridMode mode) override { _landscape->ChangeSurfaceGridMode(mode); }
  Event<>& GetOnSurfaceModeChanged() override { return _onSurfaceModeChanged; }
  Vector3 GetSurfaceContainerPosition() const override { return _landscape->SurfaceContainerPosition(); }

  SceneObject& GetSceneRootContainer() const override { return *_sceneRoot; }
  SceneObject& GetLandscapeRelatedRootContainer() const override { return *_landscapeRelatedRoot; }
  SceneObject& GetEllipsoidalRootContainer() const override { return *_ellipsoidalRoot; }
  SceneObject& GetEllipsoidalPlacemarksContainer() const override { return *_ellipsoidalPlacemarksRoot; }
  SceneObject& GetLandscapeRelatedPlacemarksContainer() const override { return *_landscapeRelatedPlacemarksRoot; }
  SceneObject& GetProjectionsContainer() const override { return *_projectionsRoot; }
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

  float GetVerticalDrift(float expectedHeightMetres) const override;
  void UpdateSurfaceOffset(float metres) override;
  void OnGnssModeChanged(GnssMode mode) override;
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override;
  // Then only the GNSS height moves what is placed by ellipsoidal height.
  bool IsGnssHeightUsed() const { return _gnssMode == GnssMode::ExternalOnly && _isGnssHeightEnabled; }
  MeasurementSystem GetMeasurementUnits() const override { return _measurementSystem; }
  void SetMeasurementUnits(MeasurementSystem system) override { _measurementSystem = system; }

  double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const override;
  Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;  // of the ellipsoid

 private:
  Routine LoadScene(SceneLoadRequest request, std::shared_ptr<void> overlay);
  void MoveSceneRoot(float azimuth, const Vector3& initialUserPosition, const Vector3& initialUserRotationAngles);
  void KeepUserRotation();
  Routine LiftWithAnimation(float metres, void (SceneManager::*lift)(float));
  // Metres above the ellipsoid as std::optional<float>, by the service, else by the terrain.
  Routine FindEllipsoidalHeight(std::string companySlug, GeoCoordinate coordinate);
  void PlaceEllipsoid(float groundHeight);
  void SetEllipsoidalHeight(float metres);
  std::optional<float> CurvatureDropAt(const Vector3& worldPoint) const;

  void WatchUser(bool hasPlacemarks);
  void CheckAutoLoad();
  Routine LoadWhatIsMissing(bool needsPlacemarks);
  Routine Preload();

  std::shared_ptr<const ILandscapeApiFacade> _landscapeApiFacade;
  Ref<LandscapeProvider> _landscape;
  Ref<PlacemarksManager> _placemarksManager;
  Ref<class UserLocationManager> _userLocationManager;
  Ref<INotificationManager> _notificationManager;
  Ref<SceneObject> _sceneRoot, _ellipsoidalRoot, _ellipsoidalPlacemarksRoot, _ellipsoidalBimRoot, _landscapeRelatedRoot,
      _landscapeRelatedPlacemarksRoot, _tagsRoot, _projectionsRoot, _landscapeRelatedBimRoot;
  Event<> _onSurfaceModeChanged;
  bool _isSurfaceFlat = true;
  bool _isClearScene = true;
  bool _hasPlacemarks = false;        // the last load brought them
  bool _isGroundHeightKnown = false;  // else what has an absolute height stands wrong
  float _ellipsoidalHeight = 0;       // local metres of the ellipsoid, before the surface offset
  float _surfaceOffset = 0;
  GnssMode _gnssMode = GnssMode::Internal;
  bool _isGnssHeightEnabled = false;
  MeasurementSystem _measurementSystem = MeasurementSystem::Metric;
  LogPtr _log;
};

}  // namespace plom
