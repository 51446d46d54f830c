#include "PlacementStrategy.h"

#include "IUserLocationManager.h"
#include "Scene.h"
#include "SceneExtensions.h"
#include "VectorExtensions.h"

namespace plom {

PlacementStrategy::PlacementStrategy(Ref<TemplatePointer> pointer, Ref<IArPlaneDetector> arPlaneDetector)
    : _pointer(std::move(pointer)),
      _arPlaneDetector(std::move(arPlaneDetector)),
      _sceneManager(&SingletonOf<ISceneManager>()) {}

float PlacementStrategy::GetPointerHeight(const Vector3& position) const {
  constexpr float PROBE_HEIGHT = 10;  // metres
  const float above =
      _arPlaneDetector ? _arPlaneDetector->GetSpatialHeightInPoint({position.x, PROBE_HEIGHT, position.z}) : 0;
  return above == 0 ? GetPointerPositionOnSurface(position).y : PROBE_HEIGHT - above;
}

Vector3 PlacementStrategy::GetPointerPositionOnSurface(const Vector3& position) const {
  if (const auto ground = _sceneManager->GetLandscape().FindSurfacePoint(position)) return *ground;
  if (_failures.IsNews("no surface"))
    _log->LogWarningFormat("Surface point for position {0} is not found", ToJson(position));
  const Vector3 camera = MainCamera().Position();
  const float root = _sceneManager->GetLandscapeRelatedRootContainer().Position().y;
  return {camera.x, root - SingletonOf<IUserLocationManager>().GetUserHeight(), camera.z};
}

bool PlacementStrategy::SetHorizontalPosition(const Vector3& position) {
  if (!_pointer || glm::distance(SkipY(position), SkipY(MainCamera().Position())) > MAX_DISTANCE) return false;
  const bool keepsHeight = Type == PlacementStrategyType::LandscapePlane ||
                           Type == PlacementStrategyType::EllipsoidalPlane ||
                           (Type == PlacementStrategyType::EllipsoidalFree && _isUseConstantHeight);
  Move({position.x, keepsHeight ? _pointer->Position().y : GetPointerHeight(position), position.z});
  return true;
}

bool PlacementStrategy::IncreaseElevation(float deltaY) {
  if (!_pointer || !IsEllipsoidal()) return false;
  Move(_pointer->Position() + UP * deltaY);
  _isUseConstantHeight = std::abs(_pointer->GetPointerHeight()) > CONSTRAINT_HEIGHT;
  return true;
}

void PlacementStrategy::SetPointerPosition(const Vector3& worldPosition) {
  if (!_pointer) return;
  SceneObject& container = IsEllipsoidal() ? _sceneManager->GetEllipsoidalPlacemarksContainer()
                                           : _sceneManager->GetLandscapeRelatedPlacemarksContainer();
  _pointer->Object().SetParent(&container);
  _pointer->EnableYAxisGO(Type == PlacementStrategyType::EllipsoidalFree);
  Move(worldPosition);
  _isUseConstantHeight = std::abs(_pointer->GetPointerHeight()) > CONSTRAINT_HEIGHT;
}

void PlacementStrategy::Move(const Vector3& position) {
  _pointer->Object().SetPosition(position);
  const float ground = IsEllipsoidal() ? GetPointerHeight(position) : position.y;
  _pointer->SetProjectionOnSurface({position.x, ground, position.z});
}

Vector3 PlacementStrategy::ReportedPosition() const {
  const Vector3 position = _pointer->Position();
  return IsEllipsoidal() ? position : SkipY(position);
}

}  // namespace plom
