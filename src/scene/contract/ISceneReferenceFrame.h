// Places the scene on Earth: provides its root objects, moves them, and computes heights above the ground.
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

// Positions and rotations are in world coordinates unless the name says otherwise.
class ISceneReferenceFrame : public ISceneRootPose {
 public:
  // Return the surfaces of the terrain and of the ellipsoid.
  virtual ISurface& GetLandscape() const = 0;
  virtual IEllipsoidDataDetector& GetEllipsoid() const = 0;
  // Raised when the relief was shown or hidden, or when a tile of terrain was added. Objects on the terrain must update
  // their heights then.
  virtual Event<>& GetOnSurfaceModeChanged() = 0;
  // Returns the height of the flat ground in metres above GetLandscapeRelatedRootContainer().
  virtual float GetFlatGroundHeight() const = 0;

  // Returns the point's height in metres above the ground as it is drawn, which may be flat. Use this for objects on
  // the ground, and for points where the user aims. Without terrain, the ground is horizontal, at the user's feet.
  virtual float HeightAboveShownGround(const Vector3& point) const = 0;
  // Returns the height above the true ground, even while it is drawn flat. Use this for heights that are stored, and
  // for objects with an absolute height.
  virtual float HeightAboveTerrain(const Vector3& point) const = 0;
  // Returns the point's height in metres above the ground:
  // - above the true ground if the object has an absolute height, which means that it is a child of the ellipsoidal
  //   root
  // - above the ground as it is drawn for all other objects
  float HeightAboveGround(const Vector3& point, const SceneObject& object) const {
    return object.IsChildOf(GetEllipsoidalRootContainer()) ? HeightAboveTerrain(point) : HeightAboveShownGround(point);
  }
  // Returns how high the ellipsoid is above the true ground at the scene's origin, in metres. This changes when heights
  // are corrected, and with it the depth of all objects with an absolute height.
  float EllipsoidAboveTerrain() const { return HeightAboveTerrain(GetEllipsoidalRootContainer().Position()); }
  // Returns the world position of a coordinate. Its altitude is measured from the ellipsoid. Without an altitude, the
  // result is on the ground as it is drawn.
  virtual Vector3 GeoCoordinateToWorld(const GeoCoordinate& coordinate) const = 0;
  // Shows the relief until the last copy of the returned token is destroyed, for example while the user places an
  // object. After that, the user's choice applies again.
  [[nodiscard]] virtual std::shared_ptr<void> KeepReliefShown() = 0;

  // The root objects.
  virtual SceneObject& GetSceneRootContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalPlacemarksContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedPlacemarksContainer() const = 0;
  virtual SceneObject& GetProjectionsContainer() const = 0;
  virtual SceneObject& GetTagsRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalBimContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedBimContainer() const = 0;

  // Functions that move the scene.
  virtual void SetSceneRootHorizontalPosition(const Vector3& position) = 0;
  // Rotates the scene round the camera, counter-clockwise seen from above. So the user's heading grows by this angle.
  virtual void RotateSceneRoot(float deltaDegrees) = 0;
  // Moves the scene so that the user is at this coordinate. With compensateLandscapeDifference, the user stays at the
  // same height above the ground.
  virtual void TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) = 0;
  // Moves the scene horizontally. Despite its name, relatedToCamera means that the offset is in the world's axes. If it
  // is false, the offset is in the camera's axes.
  virtual void TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) = 0;
  // Runs a function that moves the scene horizontally, and then keeps the user at the same height above the ground.
  void MoveAlongGround(const std::function<void()>& move);
  // Lifts the ground and the objects on it. Also lifts objects with an absolute height, unless these follow the
  // receiver's heights.
  virtual void LiftSceneRoot(float metres) = 0;
  virtual Routine LiftSceneRootWithAnimation(float metres) = 0;  // takes a quarter of a second
  virtual void LiftEllipsoidalRoot(float metres) = 0;            // lifts only objects with an absolute height
  virtual Routine LiftEllipsoidalRootWithAnimation(float metres) = 0;

  // Compares the terrain with the measured ground, which is metresBelowCamera below the camera. Moves the flat ground
  // by the height that the user has climbed. Returns the drift of the scene: the caller must lift the scene by it.
  [[nodiscard]] virtual float ApplyClimbAndFindDrift(float metresBelowCamera) = 0;
  // Returns the drift without moving anything: the camera's height above the true ground, minus expectedHeightMetres.
  // Returns 0 without terrain.
  virtual float GetVerticalDrift(float expectedHeightMetres) const = 0;
  virtual void UpdateSurfaceOffset(float metres) = 0;  // sets how far objects with an absolute height are lowered
  virtual void OnGnssModeChanged(GnssMode mode) = 0;
  virtual void OnIsGnssElevationEnabledChanged(bool isEnabled) = 0;
};

}  // namespace plom
