// Shows the planes and points that the phone's tracking has found, and finds where rays hit the planes. All points are
// world positions.
#pragma once

#include <optional>

#include "Placement.h"

namespace plom {

class ISpatialIntersectionDetector {
 public:
  virtual ~ISpatialIntersectionDetector() = default;
  // Returns the farthest point where the ray hits a plane inside its boundary, or nullopt. So a downward ray finds the
  // floor below a table.
  virtual std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const = 0;
  // Hide and show the cloud of points. At first it is hidden.
  virtual void StopIntersectionVisualization() = 0;
  virtual void StartIntersectionVisualization() = 0;
};

class IArPlaneDetector {
 public:
  virtual ~IArPlaneDetector() = default;

  virtual void HidePlanes() = 0;
  virtual void VizualizePlanes() = 0;
  virtual bool IsPlanesVisible() const = 0;
  // Hide and show only the vertical planes, including those that are found later.
  virtual void DisableVerticalPlanesVisualization() = 0;
  virtual void EnableVerticalPlanesVisualization() = 0;

  // Returns the height of the point in metres above the lowest plane below it, or 0 if there is no plane below it.
  virtual float GetSpatialHeightInPoint(const Vector3& point) const = 0;
  // True if the phone can be at this height above the ground.
  static bool IsSpatialHeightAcceptable(float metres) { return metres > 0.05f && metres < 2.5f; }
};

}  // namespace plom
