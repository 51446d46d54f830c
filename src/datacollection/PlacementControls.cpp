#include "PlacementControls.h"

#include "CameraViewHelpers.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

constexpr float MAX_VIEW_DISTANCE = 50;  // metres

Vector3 MoveTowards(const Vector3& from, const Vector3& to, float metres) {
  const Vector3 offset = to - from;
  const float distance = glm::length(offset);
  return distance <= metres ? to : from + offset * (metres / distance);
}

Ray CameraViewRay() { return {MainCamera().Position(), MainCamera().Forward()}; }

}  // namespace

bool AutoPlacementControl::Update(PlacementType type, float) {
  if (type != PlacementType::Movement) return false;
  const Vector3 cameraPosition = MainCamera().Position();
  return _placementStrategy.SetHorizontalPosition(
      {cameraPosition.x, _placementPointer->Position().y, cameraPosition.z});
}

void CameraControl::PrepareToMovePointer() {
  _hasPointerReachedTarget = false;
  _lastHorizontalHitPos.reset();
  _lastAimedHeight.reset();
}

bool CameraControl::Update(PlacementType type, float seconds) {
  if (type == PlacementType::Movement) return MovePointerHorizontally(seconds);
  return type == PlacementType::Elevation && MovePointerVertically();
}

std::optional<Vector3> CameraControl::FindTarget() const {
  Vector3 groundPoint;
  if (SingletonOf<ISceneReferenceFrame>().GetLandscape().RaycastToHighPoly(CameraViewRay(), MAX_VIEW_DISTANCE,
                                                                           groundPoint))
    return groundPoint;
  return {};
}

bool CameraControl::MovePointerHorizontally(float seconds) {
  constexpr float POINTER_SPEED = 10;  // metres per second
  const auto targetPoint = FindTarget();
  if (!targetPoint || (_lastHorizontalHitPos && NearlyEqual(*_lastHorizontalHitPos, *targetPoint))) return false;
  const Vector3 pointerPosition = _placementPointer->Position();
  _hasPointerReachedTarget =
      _hasPointerReachedTarget || glm::distance(SkipY(pointerPosition), SkipY(*targetPoint)) <= TARGET_TOLERANCE;
  if (_hasPointerReachedTarget) _lastHorizontalHitPos = targetPoint;
  const Vector3 nextPosition = _hasPointerReachedTarget
                                   ? *targetPoint
                                   : MoveTowards(SkipY(pointerPosition), SkipY(*targetPoint), POINTER_SPEED * seconds);
  return _placementStrategy.SetHorizontalPosition({nextPosition.x, pointerPosition.y, nextPosition.z});
}

bool CameraControl::IsPointerAtTarget() const {
  const auto targetPoint = FindTarget();
  return targetPoint && glm::distance(SkipY(_placementPointer->Position()), SkipY(*targetPoint)) <= TARGET_TOLERANCE;
}

// Returns the height of the point at which the camera looks, in a vertical plane through the pointer that faces the
// camera. std::nullopt if that point or the pointer is too far away.
std::optional<float> CameraControl::ComputeAimedHeight() const {
  const Ray viewRay = CameraViewRay();
  const Vector3 offsetToPointer = SkipY(_placementPointer->Position() - viewRay.Origin),
                forward = SkipY(viewRay.Direction);
  const float forwardDotOffset = glm::dot(forward, offsetToPointer);
  const float distanceAlongRay =
      forwardDotOffset > 0 ? glm::dot(offsetToPointer, offsetToPointer) / forwardDotOffset : MAX_VIEW_DISTANCE;
  if (distanceAlongRay >= MAX_VIEW_DISTANCE || glm::length(offsetToPointer) > PlacementStrategy::MAX_DISTANCE)
    return {};
  return viewRay.PointAt(distanceAlongRay).y;
}

bool CameraControl::MovePointerVertically() {
  const auto aimedHeight = ComputeAimedHeight();
  const auto previousAimedHeight = std::exchange(_lastAimedHeight, aimedHeight);
  return aimedHeight && previousAimedHeight && *aimedHeight != *previousAimedHeight &&
         _placementStrategy.IncreaseElevation(*aimedHeight - *previousAimedHeight);
}

bool HandControl::DragPointer(PlacementType type, const Vector2& millimetres) {
  if (!_placementPointer) return false;
  if (type == PlacementType::Movement) return DragPointerHorizontally(millimetres);
  return type == PlacementType::Elevation && IsInCameraView(_placementPointer->Position()) &&
         _placementStrategy.IncreaseElevation(millimetres.y * SWIPE_SENSITIVITY);
}

bool HandControl::DragPointerHorizontally(const Vector2& millimetres) {
  constexpr float CAMERA_FORWARD_OFFSET = 5;  // metres in front of the camera
  if (_moveAxis == MoveAxis::None) {
    _moveAxis = std::abs(millimetres.x) > std::abs(millimetres.y) ? MoveAxis::X : MoveAxis::Z;
    _xDirection = _placementPointer->Object().Right();
  }
  const Vector3 pointerPosition = _placementPointer->Position();
  if (_moveAxis == MoveAxis::X) {
    _placementPointer->ShowFadeEffect(millimetres.x < 0 ? FadeDirection::Left : FadeDirection::Right);
    return _placementStrategy.SetHorizontalPosition(pointerPosition +
                                                    _xDirection * (SWIPE_SENSITIVITY * millimetres.x));
  }
  _placementPointer->ShowFadeEffect(millimetres.y < 0 ? FadeDirection::Bottom : FadeDirection::Top);
  Vector3 moveDirection = _placementPointer->Object().Forward();
  if (millimetres.y > 0 && !IsInCameraView(pointerPosition)) {  // moves the pointer into the view
    const Ray viewRay = CameraViewRay();
    moveDirection = viewRay.PointAt(CAMERA_FORWARD_OFFSET) - pointerPosition;
  }
  return _placementStrategy.SetHorizontalPosition(pointerPosition +
                                                  moveDirection * (SWIPE_SENSITIVITY * millimetres.y));
}

void HandControl::EndDrag() {
  _moveAxis = MoveAxis::None;
  if (_placementPointer) _placementPointer->ShowFadeEffect(FadeDirection::None);
}

}  // namespace plom
