#include "PointerPlacementController.h"

#include "Camera.h"
#include "Canvas.h"
#include "Clock.h"
#include "DataCollectionUtils.h"
#include "Rays.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TellUser.h"
#include "UsersWord.h"
#include "VectorExtensions.h"

namespace plom {

void PointerPlacementController::OnCreated() {
  TouchArea->Get<PointerGesture>()->Pressed.AddListener(this, &PointerPlacementController::Pressed);
  auto& drag = *TouchArea->Get<TransformGesture>();
  drag.Transformed.AddListener(this, &PointerPlacementController::Dragged);
  drag.TransformCompleted.AddListener(this, &PointerPlacementController::DragEnded);
}

void PointerPlacementController::Initialize(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector,
                                            PlacementControlType control) {
  _pointer = std::move(pointer);
  _strategy = std::make_unique<PlacementStrategy>(_pointer, std::move(arPlaneDetector));
  _controls = {std::make_unique<HandControl>(*_strategy, _pointer),
               std::make_unique<CameraControl>(*_strategy, _pointer),
               std::make_unique<AutoPlacementControl>(*_strategy, _pointer)};
  _controlType = _defaultControlType = control;
  SwitchPlacementType(PlacementType::None);
}

void PointerPlacementController::GoTo(const Step& step) {
  _strategy->Type = step.Strategy;
  _strategy->IsHeightGiven = step.IsHeightGiven;
  _strategy->SetPointerPosition(SingletonOf<ISceneFrame>().GetSceneRootContainer().ToWorld(step.Position));
}

void PointerPlacementController::StartAt(PlacementStrategyType strategy, const Vector3& worldPosition) {
  _start = {strategy, SingletonOf<ISceneFrame>().GetSceneRootContainer().ToLocal(worldPosition), false};
  _startedAt = _start.Position;
  _placedAt = CurrentClock().MonotonicSeconds();
  _awaitsUser = false;
  GoTo(_start);
}

void PointerPlacementController::StartedAtUser() { _awaitsUser = !CanTakeUsersWord(); }

bool PointerPlacementController::IsWhereItStarted() const {
  constexpr float SAME_PLACE = 0.01f;  // metres
  const Vector3 place = SingletonOf<ISceneFrame>().GetSceneRootContainer().ToLocal(_pointer->Position());
  return !_awaitsUser && glm::distance(SkipY(place), SkipY(_startedAt)) < SAME_PLACE;
}

bool PointerPlacementController::IsHeld() const {
  return _placementType == PlacementType::None || _controlType == PlacementControlType::Hand;
}

bool PointerPlacementController::TakePlace() {
  if (IsHeld() && !_awaitsUser) return true;
  if (!TakeUsersWord()) return false;
  CatchUp();
  const bool isThere = _placementType != PlacementType::Movement || Control().IsWhereAimed();
  if (!isThere) TellUser(NotificationType::Warning, "Placement/aims_too_far");
  return isThere;
}

double PointerPlacementController::PlacedAt() const { return IsHeld() ? _placedAt : CurrentClock().MonotonicSeconds(); }

void PointerPlacementController::EndStepAt(const Vector3& worldPosition) {
  const Step step{_strategy->Type, SingletonOf<ISceneFrame>().GetSceneRootContainer().ToLocal(worldPosition),
                  _strategy->IsHeightGiven};
  const Step before = std::exchange(_start, step);
  _stoodAt = SkipY(MainCamera().Position());
  _placedAt = CurrentClock().MonotonicSeconds();
  _awaitsUser = false;
  GoTo(step);
  if (NearlyEqual(before.Position, step.Position)) return;
  const auto go = [this](const Step& place) {
    return [this, place] {
      GoTo(place);
      Report();
    };
  };
  TemplateEditingCommandEvent.Invoke({go(step), go(before)});
}

void PointerPlacementController::JumpToFix(PlacementStrategyType strategy, const Vector3& worldPosition) {
  _strategy->Type = strategy;
  _strategy->IsHeightGiven = true;
  EndStepAt(worldPosition);
}

void PointerPlacementController::JumpSideways(const Vector3& worldPlace) {
  EndStepAt(_strategy->PositionAt(worldPlace));
}

void PointerPlacementController::SetHeightAboveGround(float metres) {
  _strategy->SetHeightAboveGround(metres);
  _strategy->IsHeightGiven = false;
  Report();
}

bool PointerPlacementController::IsFollowing() const {
  return _controlType == PlacementControlType::Auto && _placementType == PlacementType::Movement;
}

void PointerPlacementController::HasServed() {
  _hasServed = true;
  _stoodAt = SkipY(MainCamera().Position());
  if (_controlType != PlacementControlType::Camera) FollowUser();
}

void PointerPlacementController::FollowUser() {
  const bool isAiming = _controlType == PlacementControlType::Camera && !_hasServed;
  if (_defaultControlType != PlacementControlType::Auto || isAiming || IsFollowing()) return;
  UpdatePlacementControl(PlacementControlType::Auto, PlacementType::Movement);
  _strategy->IsHeightGiven = false;
}

void PointerPlacementController::CatchUp() {
  constexpr float STEP_SECONDS = 0.1f;
  constexpr int STEPS = 40;  // across all that is within reach
  if (!_pointer || !CanTakeUsersWord()) return;
  bool hasMoved = false;
  for (int i = 0; i < STEPS && Control().Step(_placementType, STEP_SECONDS); ++i) hasMoved = true;
  if (hasMoved) Report();
}

void PointerPlacementController::CreatePointerPositionUndoRedoCommand() {
  if (!_pointer) return;
  EndStepAt(_pointer->Position());
  Report();
}

void PointerPlacementController::EndControl() {
  if (_placementType == PlacementType::None) return;
  CatchUp();
  if (_controlType != PlacementControlType::Hand) CreatePointerPositionUndoRedoCommand();
  SwitchPlacementType(PlacementType::None);
}

void PointerPlacementController::UpdatePlacementControl(PlacementControlType type, PlacementType placementType) {
  EndControl();
  _controlType = type;
  _hasServed = false;
  SwitchPlacementType(placementType);
}

void PointerPlacementController::SwitchPlacementType(PlacementType type) {
  _placementType = type;
  _pointer->SetOutlineEffect(type == PlacementType::Elevation);
  if (type != PlacementType::None) Control().Begin();
  PlacementTypeChanged.Invoke(type);
}

// The handle on the pointer leads to heights and back, unless the pointer follows the user: then no finger moves it.
void PointerPlacementController::Pressed(const PointerEvent& finger) {
  constexpr float FOCUS_DISTANCE = 100;  // metres
  RayHit hit;
  if (!_pointer || !IsEllipsoidal() || _placementType == PlacementType::None || IsFollowing()) return;
  if (!_pointer->YAxis->IsActiveAndEnabled()) return;
  if (!CastRay(*_pointer->YAxis, Camera::Main()->ScreenRay(finger.Position), FOCUS_DISTANCE, hit)) return;
  SwitchPlacementType(_placementType == PlacementType::Elevation ? PlacementType::Movement : PlacementType::Elevation);
}

// Out of view it can be brought back. At the form's edge most of it is still seen.
bool PointerPlacementController::IsHiddenByForm() const {
  constexpr float EDGE = 5;  // millimetres
  const Vector3 pixel = Camera::Main()->WorldToScreen(_pointer->Position());
  const Vector2 place(pixel), edge(EDGE * PixelsPerMillimetre(), 0);
  return pixel.z > 0 && Rectangle{{}, ScreenSize()}.Contains(place) && Form->ScreenRectangle().Contains(place + edge);
}

void PointerPlacementController::Dragged() {
  if (!_pointer) return;
  if (!std::exchange(_isDragged, true)) _isHeld = IsHiddenByForm();
  if (_isHeld) return;
  const Vector2 way = TouchArea->Get<TransformGesture>()->DeltaPixels / PixelsPerMillimetre();
  if (!Control().Drag(_placementType, way)) return;
  _hasMoved = true;
  Report();
}

void PointerPlacementController::DragEnded() {
  _isDragged = false;
  if (!_pointer) return;
  Control().EndDrag();
  if (!std::exchange(_hasMoved, false)) return;
  if (TakeUsersWord()) return CreatePointerPositionUndoRedoCommand();
  GoTo(_start);
  Report();
}

void PointerPlacementController::OnEveryFrame() {
  constexpr float GONE_ON = 1;  // metres
  if (!_pointer) return;
  if (CanTakeUsersWord()) {
    if (_awaitsUser) {
      StartAt(_strategy->Type, DataCollectionUtils::GetUserPosition());
      Report();
    }
    if (!_isDragged && glm::distance(SkipY(MainCamera().Position()), _stoodAt) > GONE_ON) FollowUser();
    if (Control().Step(_placementType, static_cast<float>(CurrentClock().FrameDelta()))) Report();
  }
  if (!_isDragged) _pointer->LookAtCamera();
  ShowDistance();
}

void PointerPlacementController::ShowDistance() const {
  const Camera& camera = *Camera::Main();
  const Vector3 pixel = camera.WorldToScreen(_pointer->Position());
  HorizontalDistance->Object().SetActive(pixel.z > 0 && _placementType != PlacementType::None);
  const float metres = glm::distance(_pointer->Position(), camera.Object().Position());
  HorizontalDistance->SetText(NumberText(std::nearbyint(metres * 100) / 100) + "m");
  const Vector2 corner = RectOf(*HorizontalDistance->Object().Parent()).ScreenRectangle().Minimum;
  RectOf(HorizontalDistance->Object())
      .SetAnchoredPosition((Vector2(pixel) - corner) / CanvasOf(HorizontalDistance->Object())->ScaleFactor());
}

void PointerPlacementController::Dispose() {
  if (!_pointer) return;
  HorizontalDistance->Object().SetActive(false);
  _pointer = nullptr;
}

}  // namespace plom
