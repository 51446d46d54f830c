#include "LabelControllers.h"

#include "SceneExtensions.h"

namespace plom {

void AbstractLabelController::Follow(ISceneReferenceFrame& scene, SceneObject& look) {
  _scene = &scene;
  _look = &look;
  scene.GetOnSurfaceModeChanged().AddListener(this, &AbstractLabelController::UpdateLabelPosition);
}

void AbstractLabelController::UpdateMovableStrategy(SceneMode mode) {
  const bool isOnGround = mode == SceneMode::Projections || mode == SceneMode::ProjectionsOnly;
  if (std::exchange(_isOnGround, isOnGround) == isOnGround) return;
  _look->SetParent(isOnGround ? &_scene->GetLandscapeRelatedRootContainer() : &Object());
  if (!isOnGround) _look->SetLocalPosition(Vector3(0));
  UpdateLabelPosition();
}

void AbstractLabelController::UpdateLabelPosition() {
  if (_isOnGround)
    _look->SetPosition(_scene->GetLandscape().GetSurfacePoint(_look->Position()));
  else
    SetYPosition(Object(), HeightAtObject(), true);
}

void RelativeToSurfaceLabelController::Init(ISceneReferenceFrame& scene, SceneObject& look,
                                            const HeightReference& frame, float altitude) {
  _frame = frame;
  _altitude = altitude;
  _surfaceLevel = frame.HeightWithoutSurface;
  Follow(scene, look);
}

float RelativeToSurfaceLabelController::HeightAtObject() {
  _surfaceLevel = _frame.SurfaceHeightAt(Object().Position()).value_or(_surfaceLevel);
  return _altitude + _surfaceLevel;
}

void RelativeToVerticesLabelController::Init(ISceneReferenceFrame& scene, SceneObject& look, VertexRenderer& line,
                                             const RelativeToVerticesLabelDto& place, float metresAboveLine) {
  _line = &line;
  _place = place;
  _metresAboveLine = metresAboveLine;
  if (auto* follower = line.Object().Get<OnSurfaceLine>())
    follower->UpdateHeightEvent.AddListener(this, [this] { UpdateLabelPosition(); });
  Follow(scene, look);
}

float RelativeToVerticesLabelController::HeightAtObject() {
  const std::vector<Vector3>& vertices = _line->Vertices();
  return std::lerp(vertices.at(_place.Start).y, vertices.at(_place.Start + 1).y, _place.Share) + _metresAboveLine;
}

}  // namespace plom
