// The surfaces from which heights are measured: the terrain and the ellipsoid. All points are world positions.
#pragma once

#include <optional>

#include "Camera.h"
#include "Describe.h"
#include "Rays.h"

namespace plom {

// Where a grid on the ground is visible: nowhere, only near the camera (both modes with a radius), or everywhere.
enum class SurfaceGridMode { None, Radius, Visible, RadiusWithoutGlobalTransparency };
PLOM_DESCRIBE_ENUM(SurfaceGridMode, None, Radius, Visible, RadiusWithoutGlobalTransparency)

class ISurfacePointDetector {
 public:
  virtual ~ISurfacePointDetector() = default;
  // Returns the point of the surface vertically above or below this point, or nullopt outside the surface.
  virtual std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const = 0;
};

class ISurface : public ISurfacePointDetector {
 public:
  virtual void ElevateMesh() = 0;  // shows the relief
  virtual void FlattenMesh() = 0;
  // Like FindSurfacePoint(), but always returns a point. Outside the surface, this is a point on the flat ground for
  // the whole terrain, and OUT_OF_BOUNDS_POINT for a single tile.
  virtual Vector3 GetSurfacePoint(const Vector3& worldPoint) const = 0;
  virtual void ChangeSurfaceGridMode(SurfaceGridMode mode) = 0;

  // Find where a ray hits the surface: HighPoly with the exact heights, LowPoly with the drawn mesh of fewer vertices.
  virtual bool RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const = 0;
  virtual bool RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const = 0;
};

class IEllipsoidDataDetector : public ISurfacePointDetector {
 public:
  // Returns the height in metres above the ellipsoid, or the default result far outside the scene.
  virtual double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const = 0;
  // Returns the point of the ellipsoid vertically above or below, or OUT_OF_BOUNDS_POINT far outside the scene.
  virtual Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const = 0;
};

}  // namespace plom
