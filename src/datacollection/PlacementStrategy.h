// Where the pointer may go, and what its place counts as.
#pragma once

#include "IArPlaneDetector.h"
#include "ISceneManager.h"
#include "LogManager.h"
#include "RepeatedFailures.h"
#include "TemplatePointer.h"

namespace plom {

enum class PlacementStrategyType {
  LandscapePlane,   // on one level, which counts as the terrain
  LandscapeDTM,     // on the terrain
  EllipsoidalFree,  // at any height, and along the ground while it is near that
  EllipsoidalPlane  // at any height
};
PLOM_DESCRIBE_ENUM(PlacementStrategyType, LandscapePlane, LandscapeDTM, EllipsoidalFree, EllipsoidalPlane)

// Positions are world positions.
class PlacementStrategy {
 public:
  static constexpr float MAX_DISTANCE = 20;          // metres on the level from the camera
  static constexpr float CONSTRAINT_HEIGHT = 0.05f;  // metres from the ground

  PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector);

  PlacementStrategyType Type = PlacementStrategyType::LandscapeDTM;
  bool IsEllipsoidal() const { return Type >= PlacementStrategyType::EllipsoidalFree; }

  // Each does nothing once the pointer is gone. The first tells whether it has moved; a place too far away is refused.
  bool SetHorizontalPosition(const Vector3& position);
  bool IncreaseElevation(float deltaY);
  void SetPointerPosition(const Vector3& worldPosition);
  // What the pointer's place counts as: on the terrain y is 0.
  Vector3 ReportedPosition() const;

  // The height of the ground: the floor that the phone has found, else the terrain.
  float GetPointerHeight(const Vector3& position) const;

 private:
  Vector3 GetPointerPositionOnSurface(const Vector3& position) const;
  void Move(const Vector3& position);

  const Ref<TemplatePointer> _pointer;
  const Ref<IArPlaneDetector> _arPlaneDetector;  // or none
  const Ref<ISceneManager> _sceneManager;
  bool _isUseConstantHeight = true;
  const LogPtr _log = LogManager::GetLogger<PlacementStrategy>();
  mutable RepeatedFailures _failures;
};

}  // namespace plom
