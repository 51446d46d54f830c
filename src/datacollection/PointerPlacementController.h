// Lets the user put the pointer in its place, by one of three controls, and remembers each step for undoing.
#pragma once

#include "Gestures.h"
#include "PlacementControls.h"
#include "UndoRedo.h"

namespace plom {

class PointerPlacementController : public Component {
 public:
  Ref<TextGraphic> HorizontalDistance;  // beside the pointer: how far it is from the camera
  Ref<SceneObject> TouchArea;           // with gestures for presses, taps and drags
  Ref<RectTransform> Form;              // slides over the scene: what it hides, no finger moves

  Event<const Vector3&> PositionUpdated;  // the user has moved it; y is 0 on the terrain
  Event<PlacementType> PlacementTypeChanged;
  Event<const UndoRedoCommand&> TemplateEditingCommandEvent;

  void Initialize(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector, PlacementControlType control);
  // Puts the pointer somewhere without the user having moved it: where it starts, or where a receiver has measured.
  // Undoing leads back to where the last step ended.
  void StartAt(PlacementStrategyType strategy, const Vector3& worldPosition);
  void JumpToFix(PlacementStrategyType strategy, const Vector3& worldPosition);
  void JumpSideways(const Vector3& worldPlace);  // as far as that is; it keeps its height above the ground
  void SetHeightAboveGround(float metres);
  bool IsHeightGiven() const { return _strategy->IsHeightGiven; }
  bool IsHeld() const;  // it neither follows the user nor the camera
  // It has started where its user stands. While tracking is lost nobody knows where: it comes to him afterwards.
  void StartedAtUser();
  bool IsWhereItStarted() const;  // nobody has moved it, or he has taken that back
  // Whether what is placed now may lie where the pointer is, which comes to where it would be in this very frame. While
  // tracking is lost it can neither be where he stands nor where he looks, and out of his reach it stops before what he
  // aims at: he is told so.
  bool TakePlace();
  double PlacedAt() const;  // monotonic seconds; what follows the user or the camera is placed right now

  // A pointer that follows its user stays where he has put it by finger or antenna until that has served, or until he
  // has gone a metre. By camera he may aim at several places from one: it does so until both.
  void HasServed();
  void CatchUp();  // one that follows him or the camera comes to where it would be, in this very frame

  // Ends the present control, which may report a last time.
  void EndControl();
  void UpdatePlacementControl(PlacementControlType type, PlacementType placementType);
  PlacementControlType GetControlType() const { return _controlType; }
  PlacementType GetPlacementType() const { return _placementType; }
  bool IsEllipsoidal() const { return _strategy && _strategy->IsEllipsoidal(); }
  Vector3 ReportedPosition() const { return _strategy->ReportedPosition(); }
  void SwitchPlacementType(PlacementType type);
  void Dispose();

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  struct Step {
    PlacementStrategyType Strategy{};
    Vector3 Position{0};  // in the scene's frame, as the scene is moved while the user walks
    bool IsHeightGiven = false;
  };
  IPlacementControl& Control() const { return *_controls.at(static_cast<std::size_t>(_controlType)); }
  bool IsFollowing() const;
  void FollowUser();
  void GoTo(const Step& step);
  void EndStepAt(const Vector3& worldPosition);
  void Pressed(const PointerEvent& finger);
  bool IsHiddenByForm() const;
  void Dragged();
  void DragEnded();
  void CreatePointerPositionUndoRedoCommand();
  void ShowDistance() const;
  void Report() { PositionUpdated.Invoke(ReportedPosition()); }

  Ref<TemplatePointer> _pointer;
  std::unique_ptr<PlacementStrategy> _strategy;
  std::array<std::unique_ptr<IPlacementControl>, 3> _controls;  // by type
  PlacementControlType _controlType = PlacementControlType::Hand, _defaultControlType = PlacementControlType::Hand;
  PlacementType _placementType = PlacementType::None;
  Step _start;            // of the present step
  Vector3 _startedAt{0};  // in the scene's frame
  // Where the user was when he put the pointer somewhere, in the world: the scene may be put right.
  Vector3 _stoodAt{0};
  bool _isDragged = false, _isHeld = false, _hasMoved = false, _hasServed = false;
  double _placedAt = 0;
  bool _awaitsUser = false;  // he stood where the pointer started, wherever that was
};

}  // namespace plom
