// The scene's frame on the Earth: the roots below which everything is placed, and how they are moved and loaded.
//
//   DynamicObjects/SceneOrigin   x east, y up, z north of the geographic origin, metres
//     Ellipsoidal                heights above the ellipsoid: Placemarks, BimModels
//     LandscapeRelated           heights above the terrain: Placemarks, Tags, Projections, BimModels, SurfaceContainer
#pragma once

#include <string>
#include <vector>

#include "ApplicationOptions.h"
#include "GeoCoordinate.h"
#include "ISceneLayersManager.h"
#include "ISceneRootPose.h"
#include "ISurface.h"
#include "Routine.h"
#include "SceneObject.h"

namespace plom {

struct SceneLoadRequest {
  std::string CompanySlug;
  std::string TeamSlug;
  GeoCoordinate StartLocation;           // where the user stood
  float AzimuthDegrees = 0;              // which way he looked
  Vector3 InitialUserPosition{0};        // the camera at that moment, in the phone's own frame
  Vector3 InitialUserRotationAngles{0};  // Euler degrees
  SceneLayersOptions Layers;
};

// Positions and rotations are world values unless the name says otherwise.
class ISceneManager : public ISceneRootPose {
 public:
  // Ends the load in progress, then loads around the start location. Run it on a host of your own.
  virtual Routine LoadSceneAfterProcessesStop(SceneLoadRequest request) = 0;
  virtual void CleanScene() = 0;
  virtual void EnableScene() = 0;
  virtual void DisableScene() = 0;
  virtual bool IsSceneRootActive() const = 0;
  virtual int GetPlacemarksLoadingRadius() const = 0;  // metres

  // The terrain, and the ellipsoid.
  virtual ISurface& GetLandscape() const = 0;
  virtual IEllipsoidDataDetector& GetEllipsoid() const = 0;
  virtual bool IsSurfaceFlat() const = 0;
  virtual void SetLandscapeMode(bool showRelief) = 0;
  virtual void ToggleLandscapeMode() = 0;
  virtual void SetSurfaceGridMode(SurfaceGridMode mode) = 0;
  // Whatever lies on the terrain takes its height anew: the relief was switched, or a tile has come.
  virtual Event<>& GetOnSurfaceModeChanged() = 0;
  virtual Vector3 GetSurfaceContainerPosition() const = 0;

  // The roots.
  virtual SceneObject& GetSceneRootContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalRootContainer() const = 0;
  virtual SceneObject& GetEllipsoidalPlacemarksContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedPlacemarksContainer() const = 0;
  virtual SceneObject& GetProjectionsContainer() const = 0;
  virtual SceneObject& GetEllipsoidalBimContainer() const = 0;
  virtual SceneObject& GetLandscapeRelatedBimContainer() const = 0;
  virtual float GetSceneRootRotation() const = 0;  // yaw, degrees

  // Moves. Headings grow clockwise from above; the user's own follows each turn of the root.
  virtual void SetSceneRootHorizontalPosition(const Vector3& position) = 0;
  virtual void RotateSceneRoot(float deltaDegrees) = 0;  // about the camera, against the clock
  virtual void RotateSceneRootAround(const Vector3& point, const Vector3& axis, float degrees) = 0;
  // Puts the user at the coordinate; compensated, he stands as high above the terrain as before.
  virtual void TranslateSceneRoot(const GeoCoordinate& coordinate, bool compensateLandscapeDifference) = 0;
  // Keeps the height. Without relatedToCamera the offset is given in the camera's axes.
  virtual void TranslateSceneRoot(const Vector3& offset, bool relatedToCamera) = 0;
  virtual void LiftSceneRoot(float metres) = 0;
  virtual Routine LiftSceneRootWithAnimation(float metres) = 0;  // within a quarter of a second
  virtual void LiftEllipsoidalRoot(float metres) = 0;
  virtual Routine LiftEllipsoidalRootWithAnimation(float metres) = 0;

  // How much higher above the terrain the camera is than expected.
  virtual float GetVerticalDrift(float expectedHeightMetres) const = 0;
  virtual void UpdateSurfaceOffset(float metres) = 0;  // lowers what is placed by ellipsoidal height
  virtual void OnGnssModeChanged(GnssMode mode) = 0;
  virtual void OnIsGnssElevationEnabledChanged(bool isEnabled) = 0;

  virtual MeasurementSystem GetMeasurementUnits() const = 0;
  virtual void SetMeasurementUnits(MeasurementSystem system) = 0;
};

}  // namespace plom
