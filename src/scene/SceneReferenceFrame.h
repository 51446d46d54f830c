// Places the scene on Earth: creates and moves its root objects, and computes heights above the ground.
#pragma once

#include "GroundLift.h"
#include "ISceneReferenceFrame.h"
#include "LandscapeProvider.h"

namespace plom {

class SceneReferenceFrame : public Component, public virtual ISceneReferenceFrame, public IEllipsoidDataDetector {
 public:
  // landscapeApiFacade provides the terrain.
  explicit SceneReferenceFrame(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade);
  void OnCreated() override;

  // Places the scene's origin at this location, where the camera had the given position and Euler angles.
  // azimuthDegrees is the direction in which the camera looked.
  void PlaceOrigin(const GeoCoordinate& location, float azimuthDegrees, const Vector3& cameraPosition,
                   const Vector3& cameraEuler);

  LandscapeProvider& GetLandscapeProvider() const { return *_landscape; }

  ISurface& GetLandscape() const override { return *_landscape; }
  IEllipsoidDataDetector& GetEllipsoid() const override { return const_cast<SceneReferenceFrame&>(*this); }
  Event<>& GetOnSurfaceModeChanged() override { return _onSurfaceModeChanged; }
  float GetFlatGroundHeight() const override {
    return _landscape->FlatGroundHeight() - _landscapeRelatedRoot->Position().y;
  }
  float HeightAboveShownGround(const Vector3& point) const override;
  float HeightAboveTerrain(const Vector3& point) const override;
  Vector3 GeoCoordinateToWorld(const GeoCoordinate& coordinate) const override;
  std::shared_ptr<void> KeepReliefShown() override;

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
  GeoCoordinate GetOrigin() const override { return _origin; }
  void SetOrigin(const GeoCoordinate& origin) override { _origin = origin; }

  void SetSceneRootHorizontalPosition(const Vector3& position) override;
  void RotateSceneRoot(float deltaDegrees) override;
  void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) override;
  void TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) override;
  void TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) override;
  void LiftSceneRoot(float metres) override;
  Routine LiftSceneRootWithAnimation(float metres) override;
  void LiftEllipsoidalRoot(float metres) override;
  Routine LiftEllipsoidalRootWithAnimation(float metres) override;

  [[nodiscard]] float ApplyClimbAndFindDrift(float metresBelowCamera) override;
  float GetVerticalDrift(float expectedHeightMetres) const override;
  void UpdateSurfaceOffset(float metres) override;
  void OnGnssModeChanged(GnssMode mode) override;
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override;
  void SetGnssHeightsAvailable(bool areAvailable);  // false if the receiver has stopped sending heights
  // As long as a copy of the returned token exists, LiftSceneRoot() also moves objects with an absolute height. Without
  // a token, it does not move them while the receiver's heights are used.
  [[nodiscard]] std::shared_ptr<void> CoupleEllipsoidToScene();
  // Raised when LiftSceneRoot() starts to move objects with an absolute height, because the receiver's heights are no
  // longer used.
  Event<> GnssHeightsLost;
  // True if the user has chosen the receiver's heights, and the receiver has not stopped sending them. Objects with an
  // absolute height follow these heights then.
  bool IsGnssHeightUsed() const { return IsGnssHeightChosen() && _areGnssHeightsAvailable; }

  double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const override;
  Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const override;
  // Returns the point of the ellipsoid, not of the terrain, that is straight above or below this point.
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;

 protected:
  const std::shared_ptr<const ILandscapeApiFacade>& LandscapeApi() const { return _landscapeApiFacade; }
  // Places the ellipsoid so that the ground at the origin is at this height above the ellipsoid. With nullopt, the
  // height is unknown, and 0 is used.
  void PlaceEllipsoid(std::optional<float> groundHeightMetres);
  // False if the ellipsoid's height is unknown. Objects with an absolute height may then be much too high or too low.
  bool IsEllipsoidHeightKnown() const { return _isEllipsoidHeightKnown; }
  bool IsReliefShown() const { return _isReliefShown; }
  bool IsReliefChosen() const { return _isReliefChosen; }
  void SetReliefChosen(bool isChosen);
  void UpdateFlatGroundHeight();  // moves the flat ground to the terrain's height at the user

 private:
  void ShowOrHideRelief();
  // Returns the terrain's height at the camera, and whether the relief is shown.
  GroundLift::Terrain TerrainAtUser() const;
  // Returns the y of the true ground at the scene's start, in the world.
  float GroundHeightAtStart() const { return _landscape->FlatGroundHeight() - _groundLift.FlatGroundOffset(); }
  Routine LiftWithAnimation(float metres, void (SceneReferenceFrame::*lift)(float));
  // True if the user has chosen the receiver's heights, even while the receiver sends none. The surface offset is
  // ignored then, because it is older than the receiver's last height, and the user cannot change it in this mode.
  bool IsGnssHeightChosen() const { return _gnssMode == GnssMode::ExternalOnly && _isGnssHeightEnabled; }
  void SetEllipsoidalHeight(float metres);  // sets _ellipsoidLocalY and moves the ellipsoid
  // Runs a function that may switch the receiver's heights on or off. Then moves the ellipsoid, and raises
  // GnssHeightsLost if necessary.
  template <class Change>
  void ChangeHeightSource(const Change& change);
  // Returns how many metres the Earth's curvature lowers the ellipsoid at this point, or nullopt far outside the scene.
  std::optional<float> CurvatureDropAt(const Vector3& worldPoint) const;

  const std::shared_ptr<const ILandscapeApiFacade> _landscapeApiFacade;
  const LogPtr _log;
  Ref<LandscapeProvider> _landscape;
  Ref<SceneObject> _sceneRoot, _ellipsoidalRoot, _ellipsoidalPlacemarksRoot, _ellipsoidalBimRoot, _landscapeRelatedRoot,
      _landscapeRelatedPlacemarksRoot, _tagsRoot, _projectionsRoot, _landscapeRelatedBimRoot;
  GeoCoordinate _origin;
  Event<> _onSurfaceModeChanged;
  bool _isReliefShown = false;
  bool _isReliefChosen = false;
  std::weak_ptr<void> _reliefToken;
  GroundLift _groundLift;
  float _ellipsoidLocalY = 0;  // metres, without the surface offset
  bool _isEllipsoidHeightKnown = true;
  float _surfaceOffset = 0;
  std::weak_ptr<void> _ellipsoidCouplingToken;
  GnssMode _gnssMode = GnssMode::Internal;
  bool _isGnssHeightEnabled = false;
  bool _areGnssHeightsAvailable = true;
};

}  // namespace plom
