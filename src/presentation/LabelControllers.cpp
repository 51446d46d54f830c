/*
 * Chooses between two ways of placing a label: on the terrain, or at a height that the subclass
 * computes in LabelLocalY. The Init methods store their values first and call Initialize last,
 * which subscribes UpdateLabelPosition to the scene's event. Later changes of the line's heights
 * run through UpdateLabelPosition as well.
 */
#include "LabelControllers.h"

#include "SceneExtensions.h"

namespace plom {

void AbstractLabelController::Initialize(ISceneReferenceFrame& scene, SceneObject& visibleParts) {
  _scene = &scene;
  _visibleParts = &visibleParts;
  scene.GetOnSurfaceModeChanged().AddListener(this, &AbstractLabelController::UpdateLabelPosition);
}

void AbstractLabelController::UpdateMovableStrategy(SceneMode mode) {
  const bool isLabelOnGround = mode == SceneMode::Projections || mode == SceneMode::ProjectionsOnly;
  if (std::exchange(_isLabelOnGround, isLabelOnGround) == isLabelOnGround) return;
  _visibleParts->SetParent(isLabelOnGround ? &_scene->GetLandscapeRelatedRootContainer() : &Object());
  // On the ground, the parts have a position of their own. Zero puts them back at the label's
  // origin, whose height UpdateLabelPosition then sets.
  if (!isLabelOnGround) _visibleParts->SetLocalPosition(Vector3(0));
  UpdateLabelPosition();
}

void AbstractLabelController::UpdateLabelPosition() {
  if (_isLabelOnGround)
    _visibleParts->SetPosition(_scene->GetLandscape().GetSurfacePoint(_visibleParts->Position()));
  else
    SetYPosition(Object(), LabelLocalY(), true);
}

void RelativeToSurfaceLabelController::Init(ISceneReferenceFrame& scene, SceneObject& visibleParts,
                                            const HeightReference& heightReference, float altitude) {
  _heightReference = heightReference;
  _altitude = altitude;
  _surfaceHeight = heightReference.DefaultSurfaceHeight;
  Initialize(scene, visibleParts);
}

float RelativeToSurfaceLabelController::LabelLocalY() {
  // Where the surface gives no height, the last known one is kept, at first DefaultSurfaceHeight.
  _surfaceHeight = _heightReference.SurfaceHeightAt(Object().Position()).value_or(_surfaceHeight);
  return _altitude + _surfaceHeight;
}

void RelativeToVerticesLabelController::Init(ISceneReferenceFrame& scene, SceneObject& visibleParts,
                                             VertexRenderer& lineRenderer,
                                             const RelativeToVerticesLabelDto& positionOnLine, float metresAboveLine) {
  _lineRenderer = &lineRenderer;
  _positionOnLine = positionOnLine;
  _metresAboveLine = metresAboveLine;
  if (auto* follower = lineRenderer.Object().Get<OnSurfaceLine>())
    follower->UpdateHeightEvent.AddListener(this, [this] { UpdateLabelPosition(); });
  Initialize(scene, visibleParts);
}

float RelativeToVerticesLabelController::LabelLocalY() {
  const std::vector<Vector3>& vertices = _lineRenderer->Vertices();
  // Between heights 2 and 4, with a ratio of 0.25 and 1 m above the line, y is 2.5 + 1 = 3.5. at()
  // throws if there is no vertex after Start.
  return std::lerp(vertices.at(_positionOnLine.Start).y, vertices.at(_positionOnLine.Start + 1).y,
                   _positionOnLine.RatioAlongSegment) +
         _metresAboveLine;
}

}  // namespace plom
