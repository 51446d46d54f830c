#include "PointerPlacementController.h"

#include "Camera.h"
#include "Canvas.h"
#include "CheckTracking.h"
#include "Clock.h"
#include "DataCollectionUtils.h"
#include "Localisation.h"
#include "LocateUser.h"
#include "NotifyUser.h"
#include "PositionAccuracyManager.h"
#include "Rays.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "TrackingWatch.h"
#include "VectorExtensions.h"

namespace plom {

void PointerPlacementController::OnCreated() {
  TouchArea->Get<PointerGesture>()->Pressed.AddListener(this, &PointerPlacementController::OnPressed);
  auto& drag = *TouchArea->Get<TransformGesture>();
  drag.Transformed.AddListener(this, &PointerPlacementController::OnDragged);
  drag.TransformCompleted.AddListener(this, &PointerPlacementController::OnDragEnded);
}

void PointerPlacementController::Initialize(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector,
                                            PlacementControlType control, bool isExistingObject) {
  _pointer = std::move(pointer);
  _placementStrategy = std::make_unique<PlacementStrategy>(_pointer, std::move(arPlaneDetector));
  _controls = {std::make_unique<HandControl>(*_placementStrategy, _pointer),
               std::make_unique<CameraControl>(*_placementStrategy, _pointer),
               std::make_unique<AutoPlacementControl>(*_placementStrategy, _pointer)};
  _controlType = _defaultControlType = control;
  _isExistingObject = isExistingObject;
  _userConfirmedAt = NEVER;
  SwitchPlacementType(PlacementType::None);
}

// ---- the pointer's position ----

PointerPlacementController::PointerState PointerPlacementController::CurrentState() const {
  return {_placementStrategy->Type,
          SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().ToLocal(_pointer->Position()),
          _placementStrategy->HasExplicitHeight, _placementStrategy->MetaInfo, _reliableAt};
}

void PointerPlacementController::RestoreState(const PointerState& state) {
  _placementStrategy->Type = state.StrategyType;
  _placementStrategy->HasExplicitHeight = state.HasExplicitHeight;
  _placementStrategy->SetPointerPosition(
      SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().ToWorld(state.Position));
  _placementStrategy->MetaInfo = state.MetaInfo;
  _reliableAt = state.ReliableAt;
}

void PointerPlacementController::StartAt(PlacementStrategyType strategy, const Vector3& worldPosition,
                                         const TemplateMetaInfoProvider& metaInfo) {
  const bool isMeasured = !_isExistingObject && metaInfo.IsAtFix();
  _isMoveToUserPending = !_isExistingObject && !isMeasured && !IsTrackingUsable();
  RestoreState(
      {strategy, SingletonOf<ISceneReferenceFrame>().GetSceneRootContainer().ToLocal(worldPosition), false, metaInfo});
  _startPosition = CurrentState().Position;
  _reliableAt = isMeasured || !IsSceneUncertain() ? CurrentClock().MonotonicSeconds() : NEVER;
  _stateAfterLastMove = CurrentState();
}

bool PointerPlacementController::IsAtStartPosition() const {
  constexpr float START_TOLERANCE = 0.01f;  // metres
  return !_isMoveToUserPending &&
         glm::distance(SkipY(CurrentState().Position), SkipY(_startPosition)) < START_TOLERANCE;
}

void PointerPlacementController::EndMove() {
  _userPositionAtLastMove = SingletonOf<TrackingWatch>().PositionWithoutJumps();
  _isMoveToUserPending = false;
  _reliableAt = _placementStrategy->MetaInfo.IsAtFix() ? ALWAYS
                : IsSceneUncertain()                   ? NEVER
                                                       : CurrentClock().MonotonicSeconds();
  const PointerState state = CurrentState(), before = std::exchange(_stateAfterLastMove, state);
  if (NearlyEqual(before.Position, state.Position)) return;
  TemplateEditingCommandEvent.Invoke(
      {[this, state] { RestoreState(state); }, [this, before] { RestoreState(before); }});
}

void PointerPlacementController::MoveToFix(PlacementStrategyType strategy, GeoCoordinate location, const GnssData& fix,
                                           double poleHeight) {
  const ISceneReferenceFrame& scene = SingletonOf<ISceneReferenceFrame>();
  if (location.HasAltitude) {
    _placementStrategy->Type = strategy;
    _placementStrategy->HasExplicitHeight = true;
    _placementStrategy->SetPointerPosition(
        scene.GeoCoordinateToWorld(_placementStrategy->IsEllipsoidal() ? location : location.IgnoreAltitude()));
  } else {
    _placementStrategy->SetPointerPosition(_placementStrategy->PositionAfterMove(scene.GeoCoordinateToWorld(location)));
    location = {location.Latitude, location.Longitude, CurrentPoint().GeoCoordinate.AltOrNull};
  }
  _placementStrategy->MetaInfo = TemplateMetaInfoProvider(location, fix, poleHeight);
  EndMove();
}

void PointerPlacementController::MoveHorizontally(const Vector3& worldPosition) {
  _placementStrategy->MetaInfo = {};
  _placementStrategy->SetPointerPosition(_placementStrategy->PositionAfterMove(worldPosition));
  EndMove();
}

void PointerPlacementController::SetHeightAboveGround(float metres) {
  _placementStrategy->SetHeightAboveGround(metres);
  _placementStrategy->HasExplicitHeight = false;
}

// ---- placing an object at the pointer ----

bool PointerPlacementController::IsStationary() const {
  return _placementType == PlacementType::None || _controlType == PlacementControlType::Hand;
}

// True if the scene may be in the wrong place, and the user has not confirmed it since tracking was interrupted. The
// scene's heading matters only if the position depends on what the user sees: after a drag, with the camera, or if the
// user has selected an existing object. It never matters with AutoPlacementControl.
bool PointerPlacementController::IsSceneUncertain() const {
  const auto* accuracy = FindComponent<PositionAccuracyManager>();
  if (!accuracy || _userConfirmedAt >= SingletonOf<TrackingWatch>().TrackedSince()) return false;
  const bool dependsOnHeading =
      _controlType != PlacementControlType::Auto && (_isExistingObject || !IsAtStartPosition());
  return accuracy->IsPositionUncertain() || accuracy->HasSceneDrifted() ||
         (dependsOnHeading && accuracy->IsHeadingUncertain());
}

// Returns the key of the question that the user must answer before the object is placed, or null. Also asks about a new
// object at its start position: if tracking was interrupted, the user may have walked on since.
const char* PointerPlacementController::ConfirmationQuestion() const {
  if (!IsTrackingUsable() || !IsSceneUncertain()) return nullptr;
  if (!IsStationary() || _reliableAt == NEVER) return "Placement/scene_in_doubt";
  if (!IsAtStartPosition() || _reliableAt >= SingletonOf<TrackingWatch>().TrackedSince()) return nullptr;
  if (_isExistingObject) return "Placement/scene_in_doubt";
  return LocateUser().Source == LocationSource::None ? "Placement/where_chosen" : nullptr;
}

void PointerPlacementController::TryPlace(const std::function<void()>& place) {
  if (!IsStationary() || _isMoveToUserPending) {
    if (!CheckTracking()) return;
    UpdatePointerNow();
    if (_placementType == PlacementType::Movement && !Control().IsAtTarget())
      return NotifyUser(NotificationType::Warning, "Placement/aims_too_far");
  }
  const auto markReliableAndPlace = [this, place] {
    _reliableAt = ALWAYS;
    place();
  };
  const char* question = ConfirmationQuestion();
  if (!question) return markReliableAndPlace();
  const double askedAt = CurrentClock().MonotonicSeconds();
  Dialog->AskToConfirm(Localise(question), Localise("Placement/yes"), [this, markReliableAndPlace, askedAt] {
    if (!CheckTrackingSince(askedAt)) return;
    _userConfirmedAt = CurrentClock().MonotonicSeconds();
    markReliableAndPlace();
  });
}

bool PointerPlacementController::IsFollowingUser() const {
  return _controlType == PlacementControlType::Auto && _placementType == PlacementType::Movement;
}

// Each vertex of an existing line has its own height. So a height that the user has set applies to one vertex only.
void PointerPlacementController::OnPointPlaced() {
  if (_isExistingObject) {
    _placementStrategy->HasExplicitHeight = false;
    if (_placementType == PlacementType::Elevation) SwitchPlacementType(PlacementType::Movement);
  }
  FollowUser();
}

void PointerPlacementController::FollowUser() {
  const bool isAiming = _controlType == PlacementControlType::Camera;
  if (_defaultControlType == PlacementControlType::Auto && !isAiming && !IsFollowingUser())
    UpdatePlacementControl(PlacementControlType::Auto, PlacementType::Movement);
}

void PointerPlacementController::UpdatePointerNow() {
  constexpr float STEP_SECONDS = 0.1f;
  constexpr int MAX_STEPS = 40;  // enough for any distance within reach
  if (!_pointer || !IsTrackingUsable()) return;
  if (_isMoveToUserPending) {
    _placementStrategy->MetaInfo.SetMoved();
    return StartAt(_placementStrategy->Type, DataCollectionUtils::GetUserPosition(), _placementStrategy->MetaInfo);
  }
  for (int i = 0; i < MAX_STEPS && Control().Update(_placementType, STEP_SECONDS);) ++i;
}

// ---- moving the pointer ----

void PointerPlacementController::EndControl() {
  if (_placementType == PlacementType::None) return;
  if (_controlType != PlacementControlType::Hand) EndMove();
  SwitchPlacementType(PlacementType::None);
}

void PointerPlacementController::UpdatePlacementControl(PlacementControlType type, PlacementType placementType) {
  UpdatePointerNow();
  EndControl();
  _controlType = type;
  SwitchPlacementType(placementType);
}

void PointerPlacementController::SwitchPlacementType(PlacementType type) {
  _placementType = type;
  _pointer->SetOutlineEffect(type == PlacementType::Elevation);
  if (type != PlacementType::None) Control().Begin();
  if (IsFollowingUser()) ResetHeight();
  PlacementTypeChanged.Invoke(type);
}

// Ignores the height that the receiver or the handle has set, because it is not valid where the user is now. The
// pointer of a new object moves to the ground.
void PointerPlacementController::ResetHeight() {
  _placementStrategy->HasExplicitHeight = false;
  if (!_isExistingObject) _placementStrategy->SetHeightAboveGround(0);
}

// A press on the pointer's handle switches between horizontal moves and changes of the height. The handle has no effect
// while the pointer follows the user.
void PointerPlacementController::OnPressed(const PointerEvent& touch) {
  constexpr float FOCUS_DISTANCE = 100;  // metres
  RayHit hit;
  if (!_pointer || !_placementStrategy->IsEllipsoidal() || _placementType == PlacementType::None || IsFollowingUser())
    return;
  if (!_pointer->YAxis->IsActiveAndEnabled()) return;
  if (!CastRay(*_pointer->YAxis, Camera::Main()->ScreenRay(touch.Position), FOCUS_DISTANCE, hit)) return;
  SwitchPlacementType(_placementType == PlacementType::Elevation ? PlacementType::Movement : PlacementType::Elevation);
}

// True if the form covers the pointer. False if the pointer is off the screen, so that the user can drag it back. Also
// false near the form's right edge, where most of the pointer is visible.
bool PointerPlacementController::IsHiddenByForm() const {
  constexpr float VISIBLE_EDGE = 5;  // millimetres
  const Vector3 pixel = Camera::Main()->WorldToScreen(_pointer->Position());
  const Vector2 position(pixel), edge(VISIBLE_EDGE * PixelsPerMillimetre(), 0);
  return pixel.z > 0 && Rectangle{{}, ScreenSize()}.Contains(position) &&
         Form->ScreenRectangle().Contains(position + edge);
}

void PointerPlacementController::OnDragged() {
  if (!_pointer) return;
  if (!std::exchange(_isDragging, true)) _isDragIgnored = IsHiddenByForm();
  if (_isDragIgnored) return;
  const Vector2 millimetres = TouchArea->Get<TransformGesture>()->DeltaPixels / PixelsPerMillimetre();
  if (Control().Drag(_placementType, millimetres)) _hasDragMovedPointer = true;
}

void PointerPlacementController::OnDragEnded() {
  _isDragging = false;
  if (!_pointer) return;
  Control().EndDrag();
  if (!std::exchange(_hasDragMovedPointer, false)) return;
  CheckTracking() ? EndMove() : RestoreState(_stateAfterLastMove);
}

void PointerPlacementController::OnEveryFrame() {
  constexpr float MIN_WALK_DISTANCE = 1;  // metres; after a longer walk, the pointer may follow the user again
  if (!_pointer) return;
  if (IsTrackingUsable() && !Dialog->Object().IsActive()) {
    if (_isMoveToUserPending) UpdatePointerNow();
    const Vector3 path = SingletonOf<TrackingWatch>().PositionWithoutJumps() - _userPositionAtLastMove;
    if (!_isDragging && glm::length(SkipY(path)) > MIN_WALK_DISTANCE) FollowUser();
    Control().Update(_placementType, static_cast<float>(CurrentClock().FrameDelta()));
  }
  if (!_isDragging) _pointer->LookAtCamera();
  ShowDistance();
}

void PointerPlacementController::ShowDistance() const {
  const Camera& camera = *Camera::Main();
  const Vector3 pixel = camera.WorldToScreen(_pointer->Position());
  HorizontalDistance->Object().SetActive(pixel.z > 0 && _placementType != PlacementType::None);
  const float metres = glm::distance(_pointer->Position(), camera.Object().Position());
  HorizontalDistance->SetText(NumberText(std::nearbyint(metres * 100) / 100) + "m");
  const Vector2 parentCorner = RectOf(*HorizontalDistance->Object().Parent()).ScreenRectangle().Minimum;
  RectOf(HorizontalDistance->Object())
      .SetAnchoredPosition((Vector2(pixel) - parentCorner) / CanvasOf(HorizontalDistance->Object())->ScaleFactor());
}

void PointerPlacementController::Dispose() {
  if (!_pointer) return;
  HorizontalDistance->Object().SetActive(false);
  _pointer = nullptr;
}

}  // namespace plom
