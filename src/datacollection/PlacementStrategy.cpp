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
  constexpr float PROBE_HEIGHT = 10;  // metres above the user
  const float top = MainCamera().Position().y + PROBE_HEIGHT;
  const float above = _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint({position.x, top, position.z}) : 0;
  if (above != 0) return top - above;
  return position.y - (IsEllipsoidal() ? _sceneManager->HeightAboveTrueGround(position)
                                       : _sceneManager->HeightAboveShownGround(position));
}

// Who begins far away, as on the last vertex of a long main, or has walked on takes the pointer along.
std::optional<Vector3> PlacementStrategy::WithinReach(const Vector3& position) const {
  const Vector3 camera = SkipY(MainCamera().Position()), way = SkipY(position) - camera;
  const float distance = glm::length(way);
  if (distance <= MAX_DISTANCE) return position;
  if (glm::distance(SkipY(_pointer->Position()), camera) <= MAX_DISTANCE) return {};
  return camera + way * (MAX_DISTANCE / distance);
}

Vector3 PlacementStrategy::PositionAt(const Vector3& place) const {
  const Vector3 now = _pointer->Position(), level(place.x, now.y, place.z);
  if (Type == PlacementStrategyType::LandscapePlane) return level;
  if (!IsEllipsoidal() || _isOnGround) return {place.x, GetPointerHeight(place), place.z};
  return level + UP * (_sceneManager->HeightAboveTrueGround(now) - _sceneManager->HeightAboveTrueGround(level));
}

bool PlacementStrategy::SetHorizontalPosition(const Vector3& position) {
  const auto reached = _pointer ? WithinReach(position) : std::nullopt;
  if (reached) Move(PositionAt(*reached));
  return reached.has_value();
}

bool PlacementStrategy::IncreaseElevation(float deltaY) {
  if (!_pointer || !IsEllipsoidal()) return false;
  Move(_pointer->Position() + UP * deltaY);
  IsHeightGiven = true;
  NoteWhetherItIsOnGround();
  return true;
}

void PlacementStrategy::SetPointerPosition(const Vector3& worldPosition) {
  if (!_pointer) return;
  SceneObject& container = IsEllipsoidal() ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                                           : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
  _pointer->Object().SetParent(&container);
  _pointer->EnableYAxisGO(Type == PlacementStrategyType::EllipsoidalFree);
  Move(worldPosition);
  NoteWhetherItIsOnGround();
}

void PlacementStrategy::SetHeightAboveGround(float metres) {
  if (!_pointer) return;
  const Vector3 now = _pointer->Position();
  const bool isOnGround = Type == PlacementStrategyType::EllipsoidalFree && std::abs(metres) <= CONSTRAINT_HEIGHT;
  const float ground = isOnGround ? GetPointerHeight(now) : now.y - _sceneManager->HeightAboveTrueGround(now);
  SetPointerPosition({now.x, ground + metres, now.z});
}

void PlacementStrategy::NoteWhetherItIsOnGround() {
  const Vector3 position = _pointer->Position();
  _isOnGround = Type == PlacementStrategyType::EllipsoidalFree &&
                std::abs(position.y - GetPointerHeight(position)) <= CONSTRAINT_HEIGHT;
}

void PlacementStrategy::Move(const Vector3& position) {
  Place.Move();
  _pointer->Object().SetPosition(position);
  const float ground = IsEllipsoidal() ? GetPointerHeight(position) : position.y;
  _pointer->SetProjectionOnSurface({position.x, ground, position.z});
}

Vector3 PlacementStrategy::ReportedPosition() const {
  const Vector3 position = _pointer->Position();
  return IsEllipsoidal() ? position : SkipY(position);
}

}  // namespace plom
