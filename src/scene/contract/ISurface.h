// The ground as the scene knows it: the terrain, or the ellipsoid far below or above it. All points are world
// positions.
#pragma once

#include <optional>

#include "Camera.h"
#include "Describe.h"
#include "Rays.h"

namespace plom {

enum class SurfaceGridMode { None, Radius, Visible, RadiusWithoutGlobalTransparency };
PLOM_DESCRIBE_ENUM(SurfaceGridMode, None, Radius, Visible, RadiusWithoutGlobalTransparency)

class ISurfacePointDetector {
 public:
  virtual ~ISurfacePointDetector() = default;
  // Straight above or below the point; none where the surface does not reach.
  virtual std::optional<Vector3> FindSurfacePoint(const Vector3& worldPoint) const = 0;
};

class ISurface : public ISurfacePointDetector {
 public:
  virtual void ElevateMesh() = 0;  // shows the relief
  virtual void FlattenMesh() = 0;
  // The same as FindSurfacePoint where the surface reaches. Elsewhere the whole terrain answers with the flat ground, a
  // single tile with the out-of-bounds point.
  virtual Vector3 GetSurfacePoint(const Vector3& worldPoint) const = 0;
  virtual void ChangeSurfaceGridMode(SurfaceGridMode mode) = 0;

  // The first follows the exact heights, the second the drawn mesh.
  virtual bool RaycastToHighPoly(const Ray& ray, float maximumMetres, Vector3& hit) const = 0;
  virtual bool RaycastToLowPoly(const Ray& ray, float maximumMetres, RayHit& hit) const = 0;
};

class IEllipsoidDataDetector : public ISurfacePointDetector {
 public:
  // Metres above the ellipsoid; the default far outside the scene.
  virtual double GetEllipsoidalHeightOfThePoint(const Vector3& worldPoint, double defaultResult) const = 0;
  // The out-of-bounds point far outside the scene.
  virtual Vector3 GetPointOnTheEllipsoidAtTheSpecifiedHorizontalPosition(const Vector3& worldPoint) const = 0;
};

}  // namespace plom
