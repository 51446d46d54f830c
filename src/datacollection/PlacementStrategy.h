// Rules for the pointer: how far it can be moved, and how high it is above the ground.
#pragma once

#include "IArPlaneDetector.h"
#include "ISceneReferenceFrame.h"
#include "TemplateMetaInfoProvider.h"
#include "TemplatePointer.h"

namespace plom {

enum class PlacementStrategyType {
  LandscapePlane,   // the pointer keeps its y when it is moved; the stored height is 0, which means on the ground
  LandscapeDTM,     // on the ground
  EllipsoidalFree,  // at any height; the user can change it
  EllipsoidalPlane  // at any height; the user cannot change it
};
PLOM_DESCRIBE_ENUM(PlacementStrategyType, LandscapePlane, LandscapeDTM, EllipsoidalFree, EllipsoidalPlane)

// All positions are world positions.
class PlacementStrategy {
 public:
  static constexpr float MAX_DISTANCE = 20;          // horizontal metres from the camera
  static constexpr float CONSTRAINT_HEIGHT = 0.05f;  // metres; a pointer nearer to the ground counts as on it

  PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector);

  PlacementStrategyType Type = PlacementStrategyType::LandscapeDTM;
  bool HasExplicitHeight = false;     // the user or a receiver has set the height
  TemplateMetaInfoProvider MetaInfo;  // the coordinates to store for the pointer's position
  bool IsEllipsoidal() const { return Type >= PlacementStrategyType::EllipsoidalFree; }
  SceneObject& PointerContainer() const;  // the parent of the pointer; moves when the scene corrects its heights

  // The next four functions move the pointer, or do nothing if it has been destroyed.

  // Returns true if the pointer has moved. Ignores positions that are farther away than MAX_DISTANCE. But if the
  // pointer itself is farther away, it moves to MAX_DISTANCE in this direction. The pointer's height depends on the
  // type:
  // - LandscapeDTM: the pointer stays on the ground.
  // - EllipsoidalPlane: the pointer keeps its height above the true ground.
  // - EllipsoidalFree: like EllipsoidalPlane, but a pointer on the ground stays on the ground, even on the floor of a
  //   trench.
  bool SetHorizontalPosition(const Vector3& position);
  bool IncreaseElevation(float deltaY);  // false for the two Landscape types, which have no height of their own
  void SetPointerPosition(const Vector3& worldPosition);
  void SetHeightAboveGround(float metres);

  // Returns the position to which SetHorizontalPosition() would move the pointer if there were no MAX_DISTANCE.
  Vector3 PositionAfterMove(const Vector3& target) const;
  // The position from which the stored coordinates are computed. For the two Landscape types, y is 0.
  Vector3 PositionToRecord() const;

  // Returns the y of the ground at this position: of the plane that the phone has detected there, or of the terrain.
  float GetPointerHeight(const Vector3& position) const;

 private:
  std::optional<Vector3> LimitToMaxDistance(const Vector3& position) const;
  void MovePointer(const Vector3& position);
  void UpdateIsPointerOnGround();

  const Ref<TemplatePointer> _placementPointer;
  const Ref<IArPlaneDetector> _arPlaneDetector;  // null: the phone detects no planes
  const Ref<ISceneReferenceFrame> _sceneManager;
  bool _isPointerOnGround = false;  // used only for EllipsoidalFree
};

}  // namespace plom
