// Where the pointer may go, and what its place counts as.
#pragma once

#include "IArPlaneDetector.h"
#include "ISceneReferenceFrame.h"
#include "TemplateMetaInfoProvider.h"
#include "TemplatePointer.h"

namespace plom {

enum class PlacementStrategyType {
  LandscapePlane,   // on one level, which counts as the terrain
  LandscapeDTM,     // on the terrain
  EllipsoidalFree,  // at any height, which the user may change
  EllipsoidalPlane  // at any height
};
PLOM_DESCRIBE_ENUM(PlacementStrategyType, LandscapePlane, LandscapeDTM, EllipsoidalFree, EllipsoidalPlane)

// Positions are world positions.
class PlacementStrategy {
 public:
  static constexpr float MAX_DISTANCE = 20;          // metres on the level from the camera
  static constexpr float CONSTRAINT_HEIGHT = 0.05f;  // metres; what is nearer to the ground lies on it

  PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector);

  PlacementStrategyType Type = PlacementStrategyType::LandscapeDTM;
  bool IsHeightGiven = false;      // by the user or a receiver; else the pointer was only moved on the level
  TemplateMetaInfoProvider Place;  // what is known of the pointer's place besides
  bool IsEllipsoidal() const { return Type >= PlacementStrategyType::EllipsoidalFree; }

  // Each does nothing once the pointer is gone, and tells whether it has moved. No step leads out of the user's reach;
  // a pointer that is farther away comes to its edge with the first one. What has an absolute height keeps that above
  // the ground that will be dug up; a free one that lies on the ground stays on it, also on a trench's floor.
  bool SetHorizontalPosition(const Vector3& position);
  bool IncreaseElevation(float deltaY);
  void SetPointerPosition(const Vector3& worldPosition);
  void SetHeightAboveGround(float metres);
  Vector3 PositionAt(const Vector3& place) const;  // where a step to that place ends, near or far
  // What the pointer's place counts as: on the terrain y is 0.
  Vector3 ReportedPosition() const;

  // The height of the ground: the floor that the phone has found there, else the terrain.
  float GetPointerHeight(const Vector3& position) const;

 private:
  std::optional<Vector3> WithinReach(const Vector3& position) const;
  void Move(const Vector3& position);
  void NoteWhetherItIsOnGround();

  const Ref<TemplatePointer> _pointer;
  const Ref<IArPlaneDetector> _arPlaneDetector;  // or none
  const Ref<ISceneReferenceFrame> _sceneManager;
  bool _isOnGround = false;  // where it was put
};

}  // namespace plom
