// The scene's frame on the Earth: its roots, where they lie and how they are moved, and how high the ground is in it.
#pragma once

#include "GroundLift.h"
#include "ISceneReferenceFrame.h"
#include "LandscapeProvider.h"

namespace plom {

class SceneReferenceFrame : public Component, public virtual ISceneReferenceFrame, public IEllipsoidDataDetector {
 public:
  // Asked for terrain.
  explicit SceneReferenceFrame(std::shared_ptr<const ILandscapeApiFacade> landscapeApiFacade);
  void OnCreated() override;

  // The camera stood at the place when it had this pose, and looked that way: the scene begins anew from there.
  void ResetOrigin(const GeoCoordinate& place, float azimuthDegrees, const Vector3& cameraPosition,
                   const Vector3& cameraEuler);

  LandscapeProvider& GetLandscapeProvider() const { return *_landscape; }

  ISurface& GetLandscape() const override { return *_landscape; }
  IEllipsoidDataDetector& GetEllipsoid() const override { return const_cast<SceneReferenceFrame&>(*this); }
  Event<>& GetOnSurfaceModeChanged() override { return _onSurfaceModeChanged; }
  float GetFlatGroundHeight() const override {
    return _landscape->FlatGroundHeight() - _landscapeRelatedRoot->Position().y;
  }
  float HeightAboveShownGround(const Vector3& point) const override;
  float HeightAboveTrueGround(const Vector3& point) const override;
  Vector3 PointOf(const GeoCoordinate& coordinate) const override;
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

  [[nodiscard]] float ApplyMeasuredGround(float metresBelowCamera) override;
  float GetVerticalDrift(float expectedHeightMetres) const override;
  void UpdateSurfaceOffset(float metres) override;
  void OnGnssModeChanged(GnssMode mode) override;
  void OnIsGnssElevationEnabledChanged(bool isEnabled) override;
  void SetGnssHeightsAvailable(bool areAvailable);  // or the receiver is silent
  // While the receiver's heights count, a lift moves the ground alone. For as long as anybody keeps what this returns,
  // what has an absolute height moves along, there and back.
  [[nodiscard]] std::shared_ptr<void> CoupleHeights();
  // They have ceased to count: from now on it goes with the ground, as it did not until now.
  Event<> GnssHeightsLost;
  // Then only the GNSS height moves what is placed by ellipsoidal height.
  bool IsGnssHeightUsed() const { return IsGnssHeightChosen() && _areGnssHeightsAvailable; }

  double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const override;
  Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const override;
  std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const override;  // of the ellipsoid

 protected:
  const std::shared_ptr<const ILandscapeApiFacade>& LandscapeApi() const { return _landscapeApiFacade; }
  // The ground under the origin comes to be as far above the ellipsoid as on the Earth; none where nobody knows it.
  void PlaceEllipsoid(std::optional<float> groundHeightMetres);
  // Else what has an absolute height may hang high in the air.
  bool IsEllipsoidPlaced() const { return _isEllipsoidPlaced; }
  bool IsReliefShown() const { return _isReliefShown; }
  bool IsReliefChosen() const { return _isReliefChosen; }
  void ChooseRelief(bool isChosen);
  void UpdateFlatGround();  // also where nobody measures it

 private:
  void ShowReliefAsAsked();
  // What the terrain knows at the camera, and how high the true ground lies in the world where the scene began.
  GroundLift::Terrain TerrainAtUser() const;
  float StartLevel() const { return _landscape->FlatGroundHeight() - _groundLift.FlatGroundOffset(); }
  Routine LiftWithAnimation(float metres, void (SceneReferenceFrame::*lift)(float));
  // In a receiver's silence, too: the surface offset is older than what it has told, and its user can't change it.
  bool IsGnssHeightChosen() const { return _gnssMode == GnssMode::ExternalOnly && _isGnssHeightEnabled; }
  void SetEllipsoidalHeight(float metres);
  template <class Change>
  void ChangeHeights(const Change& change);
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
  std::weak_ptr<void> _reliefHold;
  GroundLift _groundLift;
  float _ellipsoidalHeight = 0;  // local metres of the ellipsoid, before the surface offset
  bool _isEllipsoidPlaced = true;
  float _surfaceOffset = 0;
  std::weak_ptr<void> _together;
  GnssMode _gnssMode = GnssMode::Internal;
  bool _isGnssHeightEnabled = false;
  bool _areGnssHeightsAvailable = true;
};

}  // namespace plom
