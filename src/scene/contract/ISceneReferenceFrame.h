// The scene's frame on the Earth: the roots below which everything is placed, how they are moved, and the ground.
//
//   DynamicObjects/SceneOrigin   x east, y up, z north of the geographic origin, metres
//     Ellipsoidal                heights above the ellipsoid: Placemarks, BimModels
//     LandscapeRelated           heights above the terrain: Placemarks, Tags, Projections, BimModels, SurfaceContainer
#pragma once

#include <functional>
#include <memory>

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "ISceneRootPose.h"
#include "ISurface.h"
#include "Routine.h"
#include "SceneObject.h"

namespace plom {

// Positions and rotations are world values unless the name says otherwise.
class ISceneReferenceFrame : public ISceneRootPose {
 public:
  // The terrain, and the ellipsoid.
  virtual ISurface& GetLandscape() const = 0;
  virtual IEllipsoidDataDetector& GetEllipsoid() const = 0;
  // Whatever lies on the terrain takes its height anew: the relief was switched, or a tile has come.
  virtual Event<>& GetOnSurfaceModeChanged() = 0;
  // Metres of the flat ground above the root of what is relative to it.
  virtual float GetFlatGroundHeight() const = 0;

  // How high a point is above the ground, in metres. Without terrain the ground is level, and lies at the user's feet.
  // As the ground is shown: for what lies on it or is aimed at.
  virtual float HeightAboveShownGround(const Vector3& point) const = 0;
  // The ground that will be dug up, even while it is shown flat: for what is stored, and for what has an absolute
  // height.
  virtual float HeightAboveTrueGround(const Vector3& point) const = 0;
  // The one of the two that fits an object: what hangs below the ellipsoid's root has an absolute height.
  float HeightAboveGround(const Vector3& point, const SceneObject& object) const {
    return object.IsChildOf(GetEllipsoidalRootContainer()) ? HeightAboveTrueGround(point)
                                                           : HeightAboveShownGround(point);
  }
  // Of the ellipsoid below the scene's origin. It changes as heights are set right, and with it how deep lies what has
  // an absolute height.
  float EllipsoidAboveTrueGround() const { return HeightAboveTrueGround(GetEllipsoidalRootContainer().Position()); }
  // Where a coordinate lies: at its altitude above the ellipsoid, without one on the ground as it is shown.
  virtual Vector3 PointOf(const GeoCoordinate& coordinate) const = 0;
  // The relief is shown for as long as anybody keeps what this returns, as while something is placed or a pit is open.
  // Then the user's choice counts again.
  [[nodiscard]] virtual std::shared_ptr<void> KeepReliefShown() = 0;

  // The roots.
  virtual SceneObject& GetSceneRootContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalPlacemarksContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedPlacemarksContainer() const = 0;
  virtual SceneObject& GetProjectionsContainer() const = 0;
  virtual SceneObject& GetTagsRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalBimContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedBimContainer() const = 0;

  // Moves. Headings grow clockwise from above.
  virtual void SetSceneRootHorizontalPosition(const Vector3& position) = 0;
  virtual void RotateSceneRoot(float deltaDegrees) = 0;  // about the camera, against the clock
  // Puts the user at the coordinate; compensated, he stands as high above the ground as before.
  virtual void TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) = 0;
  // Keeps the height. Without relatedToCamera the offset is given in the camera's axes.
  virtual void TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) = 0;
  // The same for any level move.
  void MoveAlongGround(const std::function<void()>& move);
  virtual void LiftSceneRoot(float metres) = 0;
  virtual Routine LiftSceneRootWithAnimation(float metres) = 0;  // within a quarter of a second
  virtual void LiftEllipsoidalRoot(float metres) = 0;
  virtual Routine LiftEllipsoidalRootWithAnimation(float metres) = 0;

  // The ground was measured so far below the camera. It comes there by what the user has climbed; what is left is the
  // drift, which is for the caller to lift the scene by.
  [[nodiscard]] virtual float ApplyMeasuredGround(float metresBelowCamera) = 0;
  // The drift alone: how much higher above the true ground the camera is than expected; 0 without terrain.
  virtual float GetVerticalDrift(float expectedHeightMetres) const = 0;
  virtual void UpdateSurfaceOffset(float metres) = 0;  // lowers what is placed by ellipsoidal height
  virtual void OnGnssModeChanged(GnssMode mode) = 0;
  virtual void OnIsGnssElevationEnabledChanged(bool isEnabled) = 0;
};

}  // namespace plom
