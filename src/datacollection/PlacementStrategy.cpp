#include "PlacementStrategy.h"

#include "Scene.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"

namespace plom {

PlacementStrategy::PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector)
    : _pointer(std::move(pointer)),
      _arPlaneDetector(std::move(arPlaneDetector)),
      _sceneManager(&SingletonOf<ISceneReferenceFrame>()) {}

float PlacementStrategy::GetPointerHeight(const Vector3& position) const {
  constexpr float PROBE_HEIGHT = 10;  // metres above the camera
  const float probeY = MainCamera().Position().y + PROBE_HEIGHT;
  const float heightAboveFloor =
      _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint({position.x, probeY, position.z}) : 0;
  if (heightAboveFloor != 0) return probeY - heightAboveFloor;
  return position.y - (IsEllipsoidal() ? _sceneManager->HeightAboveTrueGround(position)
                                       : _sceneManager->HeightAboveShownGround(position));
}

// Returns the position if it is within reach, otherwise std::nullopt. But if the pointer itself is out of reach, for
// example at the end of a long line, returns the position at MAX_DISTANCE in this direction.
std::optional<Vector3> PlacementStrategy::LimitToReach(const Vector3& position) const {
  const Vector3 cameraPosition = SkipY(MainCamera().Position()), offset = SkipY(position) - cameraPosition;
  const float distance = glm::length(offset);
  if (distance <= MAX_DISTANCE) return position;
  if (glm::distance(SkipY(_pointer->Position()), cameraPosition) <= MAX_DISTANCE) return {};
  return cameraPosition + offset * (MAX_DISTANCE / distance);
}

Vector3 PlacementStrategy::PositionAfterMove(const Vector3& target) const {
  const Vector3 position = _pointer->Position(), horizontalTarget(target.x, position.y, target.z);
  if (Type == PlacementStrategyType::LandscapePlane) return horizontalTarget;
  if (!IsEllipsoidal() || _isPointerOnGround) return {target.x, GetPointerHeight(target), target.z};
  return horizontalTarget +
         UP * (_sceneManager->HeightAboveTrueGround(position) - _sceneManager->HeightAboveTrueGround(horizontalTarget));
}

bool PlacementStrategy::SetHorizontalPosition(const Vector3& position) {
  const auto target = _pointer ? LimitToReach(position) : std::nullopt;
  if (target) MovePointer(PositionAfterMove(*target));
  return target.has_value();
}

bool PlacementStrategy::IncreaseElevation(float deltaY) {
  if (!_pointer || !IsEllipsoidal()) return false;
  MovePointer(_pointer->Position() + UP * deltaY);
  HasExplicitHeight = true;
  UpdateIsPointerOnGround();
  return true;
}

void PlacementStrategy::SetPointerPosition(const Vector3& worldPosition) {
  if (!_pointer) return;
  SceneObject& newParent = IsEllipsoidal() ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                                           : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
  _pointer->Object().SetParent(&newParent);
  _pointer->EnableYAxisGO(Type == PlacementStrategyType::EllipsoidalFree);
  MovePointer(worldPosition);
  UpdateIsPointerOnGround();
}

void PlacementStrategy::SetHeightAboveGround(float metres) {
  if (!_pointer) return;
  const Vector3 position = _pointer->Position();
  const bool isPointerOnGround =
      Type == PlacementStrategyType::EllipsoidalFree && std::abs(metres) <= CONSTRAINT_HEIGHT;
  const float groundHeight =
      isPointerOnGround ? GetPointerHeight(position) : position.y - _sceneManager->HeightAboveTrueGround(position);
  SetPointerPosition({position.x, groundHeight + metres, position.z});
}

void PlacementStrategy::UpdateIsPointerOnGround() {
  const Vector3 position = _pointer->Position();
  _isPointerOnGround = Type == PlacementStrategyType::EllipsoidalFree &&
                       std::abs(position.y - GetPointerHeight(position)) <= CONSTRAINT_HEIGHT;
}

void PlacementStrategy::MovePointer(const Vector3& position) {
  MetaInfo.MarkAsMoved();
  _pointer->Object().SetPosition(position);
  const float groundHeight = IsEllipsoidal() ? GetPointerHeight(position) : position.y;
  _pointer->SetProjectionOnSurface({position.x, groundHeight, position.z});
}

Vector3 PlacementStrategy::PositionToRecord() const {
  const Vector3 position = _pointer->Position();
  return IsEllipsoidal() ? position : SkipY(position);
}

}  // namespace plom
