// The planes and points that the phone's tracking has found: shown, hidden, and hit by rays. All points are world
// positions.
#pragma once

#include <optional>

#include "Placement.h"

namespace plom {

class ISpatialIntersectionDetector {
 public:
  virtual ~ISpatialIntersectionDetector() = default;
  // The farthest plane that the ray meets within its boundary, so that a ray downwards finds the floor under a table.
  virtual std::optional<Vector3> GetIntersection(const Vector3& origin, const Vector3& direction) const = 0;
  // The cloud of points; hidden at first.
  virtual void StopIntersectionVisualization() = 0;
  virtual void StartIntersectionVisualization() = 0;
};

class IArPlaneDetector {
 public:
  virtual ~IArPlaneDetector() = default;

  virtual void HidePlanes() = 0;
  virtual void VizualizePlanes() = 0;
  virtual bool IsPlanesVisible() const = 0;
  // Vertical ones by themselves, those found later included.
  virtual void DisableVerticalPlanesVisualization() = 0;
  virtual void EnableVerticalPlanesVisualization() = 0;

  // Metres above the lowest plane; 0 where there is none.
  virtual float GetSpatialHeightInPoint(const Vector3& point) const = 0;
  // Whether a phone may be held so high above the ground.
  static bool IsSpatialHeightAcceptable(float metres) { return metres > 0.05f && metres < 2.5f; }
};

}  // namespace plom
