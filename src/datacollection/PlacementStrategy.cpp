#include "PlacementStrategy.h"

#include "Scene.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"

namespace plom {

PlacementStrategy::PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector)
    : _placementPointer(std::move(pointer)),
      _arPlaneDetector(std::move(arPlaneDetector)),
      _sceneManager(&SingletonOf<ISceneReferenceFrame>()) {}

SceneObject& PlacementStrategy::PointerContainer() const {
  return IsEllipsoidal() ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                         : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
}

float PlacementStrategy::GetPointerHeight(const Vector3& position) const {
  constexpr float PROBE_HEIGHT = 10;  // metres above the camera
  const float probeY = MainCamera().Position().y + PROBE_HEIGHT;
  const float heightAboveFloor =
      _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint({position.x, probeY, position.z}) : 0;
  if (heightAboveFloor != 0) return probeY - heightAboveFloor;
  return position.y - (IsEllipsoidal() ? _sceneManager->HeightAboveTerrain(position)
                                       : _sceneManager->HeightAboveShownGround(position));
}

// Returns the position if it is within reach, otherwise std::nullopt. But if the pointer itself is out of reach, for
// example at the end of a long line, returns the position at MAX_DISTANCE in this direction.
std::optional<Vector3> PlacementStrategy::LimitToMaxDistance(const Vector3& position) const {
  const Vector3 cameraPosition = SkipY(MainCamera().Position()), offsetFromCamera = SkipY(position) - cameraPosition;
  const float distanceFromCamera = glm::length(offsetFromCamera);
  if (distanceFromCamera <= MAX_DISTANCE) return position;
  if (glm::distance(SkipY(_placementPointer->Position()), cameraPosition) <= MAX_DISTANCE) return {};
  return cameraPosition + offsetFromCamera * (MAX_DISTANCE / distanceFromCamera);
}

Vector3 PlacementStrategy::PositionAfterMove(const Vector3& target) const {
  const Vector3 pointerPosition = _placementPointer->Position(),
                horizontalTarget(target.x, pointerPosition.y, target.z);
  if (Type == PlacementStrategyType::LandscapePlane) return horizontalTarget;
  if (!IsEllipsoidal() || _isPointerOnGround) return {target.x, GetPointerHeight(target), target.z};
  return horizontalTarget + UP * (_sceneManager->HeightAboveTerrain(pointerPosition) -
                                  _sceneManager->HeightAboveTerrain(horizontalTarget));
}

bool PlacementStrategy::SetHorizontalPosition(const Vector3& position) {
  const auto reachablePosition = _placementPointer ? LimitToMaxDistance(position) : std::nullopt;
  if (reachablePosition) MovePointer(PositionAfterMove(*reachablePosition));
  return reachablePosition.has_value();
}

bool PlacementStrategy::IncreaseElevation(float deltaY) {
  if (!_placementPointer || !IsEllipsoidal()) return false;
  MovePointer(_placementPointer->Position() + UP * deltaY);
  HasExplicitHeight = true;
  UpdateIsPointerOnGround();
  return true;
}

void PlacementStrategy::SetPointerPosition(const Vector3& worldPosition) {
  if (!_placementPointer) return;
  _placementPointer->Object().SetParent(&PointerContainer());
  _placementPointer->EnableYAxisGO(Type == PlacementStrategyType::EllipsoidalFree);
  MovePointer(worldPosition);
  UpdateIsPointerOnGround();
}

void PlacementStrategy::SetHeightAboveGround(float metres) {
  if (!_placementPointer) return;
  const Vector3 pointerPosition = _placementPointer->Position();
  const bool isPointerOnGround =
      Type == PlacementStrategyType::EllipsoidalFree && std::abs(metres) <= CONSTRAINT_HEIGHT;
  const float groundHeight = isPointerOnGround ? GetPointerHeight(pointerPosition)
                                               : pointerPosition.y - _sceneManager->HeightAboveTerrain(pointerPosition);
  SetPointerPosition({pointerPosition.x, groundHeight + metres, pointerPosition.z});
}

void PlacementStrategy::UpdateIsPointerOnGround() {
  const Vector3 pointerPosition = _placementPointer->Position();
  _isPointerOnGround = Type == PlacementStrategyType::EllipsoidalFree &&
                       std::abs(pointerPosition.y - GetPointerHeight(pointerPosition)) <= CONSTRAINT_HEIGHT;
}

void PlacementStrategy::MovePointer(const Vector3& position) {
  MetaInfo.MarkAsMoved();
  _placementPointer->Object().SetPosition(position);
  const float groundHeight = IsEllipsoidal() ? GetPointerHeight(position) : position.y;
  _placementPointer->SetProjectionOnSurface({position.x, groundHeight, position.z});
}

Vector3 PlacementStrategy::PositionToRecord() const {
  const Vector3 pointerPosition = _placementPointer->Position();
  return IsEllipsoidal() ? pointerPosition : SkipY(pointerPosition);
}

}  // namespace plom
