// The three ways in which the user moves the pointer.
#pragma once

#include "PlacementStrategy.h"

namespace plom {

enum class PlacementType { None, Movement, Elevation };
PLOM_DESCRIBE_ENUM(PlacementType, None, Movement, Elevation)
enum class PlacementControlType { Hand, Camera, Auto };
PLOM_DESCRIBE_ENUM(PlacementControlType, Hand, Camera, Auto)

// Each step and drag tells whether the pointer has moved.
class IPlacementControl {
 public:
  virtual ~IPlacementControl() = default;
  virtual void Begin() {}
  virtual bool Step(PlacementType, float /*seconds*/) { return false; }  // once a frame
  virtual bool Drag(PlacementType, const Vector2& /*millimetres*/) { return false; }
  virtual void EndDrag() {}
  virtual bool IsAtTarget() const { return true; }  // the pointer; it stops at the edge of the user's reach
};

// The pointer is where the user is.
class AutoPlacementControl : public IPlacementControl {
 public:
  AutoPlacementControl(PlacementStrategy& strategy, Ref<TemplatePointer> pointer)
      : _strategy(strategy), _pointer(std::move(pointer)) {}
  bool Step(PlacementType type, float seconds) override;

 private:
  PlacementStrategy& _strategy;
  const Ref<TemplatePointer> _pointer;
};

// The pointer goes where the middle of the screen lies on the ground; for heights, along an upright plane through it.
class CameraControl : public IPlacementControl {
 public:
  CameraControl(PlacementStrategy& strategy, Ref<TemplatePointer> pointer)
      : _strategy(strategy), _pointer(std::move(pointer)) {}
  void Begin() override;
  bool Step(PlacementType type, float seconds) override;
  bool IsAtTarget() const override;

 private:
  static constexpr float NEAR_ENOUGH = 0.1f;  // metres
  std::optional<Vector3> GetCameraPointOfView() const;
  std::optional<float> HeightOnWall() const;
  bool PlaceHorizontally(float seconds);
  bool PlaceVertically();

  PlacementStrategy& _strategy;
  const Ref<TemplatePointer> _pointer;
  bool _isThere = false;  // it has glided to where the camera looks
  std::optional<Vector3> _lastHorizontalHitPos;
  std::optional<float> _lastHeight;
};

// The pointer is dragged along one of its axes.
class HandControl : public IPlacementControl {
 public:
  static constexpr float SWIPE_SENSITIVITY = 0.05f;  // metres a millimetre of the screen

  HandControl(PlacementStrategy& strategy, Ref<TemplatePointer> pointer)
      : _strategy(strategy), _pointer(std::move(pointer)) {}
  bool Drag(PlacementType type, const Vector2& way) override;
  void EndDrag() override;

 private:
  enum class MoveAxis { None, X, Z };
  bool DragHorizontally(const Vector2& way);

  PlacementStrategy& _strategy;
  const Ref<TemplatePointer> _pointer;
  MoveAxis _moveAxis = MoveAxis::None;  // for the whole drag
  Vector3 _xDirection{0};
};

}  // namespace plom
