// Components that keep a placemark's labels in place: above the object, or on the ground in the scene modes Projections
// and ProjectionsOnly.
#pragma once

#include "ISceneReferenceFrame.h"
#include "OnSurface.h"

namespace plom {

// Sits on a label, which is a child of the placemark's container. The label's visible parts are normally its child. In
// scene modes with labels on the ground, they are a child of the terrain's root, so that they move with the terrain
// even if the placemark has an absolute height.
class AbstractLabelController : public Component {
 public:
  void UpdateMovableStrategy(SceneMode mode);
  void UpdateLabelPosition();
  // Returns the parent of the visible parts. It is at the foot of the label.
  const SceneObject& VisibleParts() const { return *_visibleParts; }

  void OnFirstFrame() override { UpdateLabelPosition(); }
  void OnDestroyed() override { Destroy(_visibleParts); }

 protected:
  void Initialize(ISceneReferenceFrame& scene, SceneObject& visibleParts);
  // Returns the label's local y while it is above the object.
  virtual float LocalHeight() = 0;

 private:
  Ref<ISceneReferenceFrame> _scene;
  Ref<SceneObject> _visibleParts;
  bool _isOnGround = false;
};

// Keeps the label of a point or area at its altitude when the surface below it changes.
class RelativeToSurfaceLabelController : public AbstractLabelController {
 public:
  // The altitude is in metres above the surface from which the frame measures heights.
  void Init(ISceneReferenceFrame& scene, SceneObject& visibleParts, const HeightReference& frame, float altitude);

 protected:
  float LocalHeight() override;

 private:
  HeightReference _heightReference;
  float _altitude = 0, _surfaceHeight = 0;
};

// A position between two vertices of a line.
struct RelativeToVerticesLabelDto {
  std::size_t Start = 0;  // index of the vertex before the position
  float Share = 0;        // 0 at that vertex, 1 at the next one
  Vector3 LabelPosition{0};
};

// Keeps the label of a pipe or line at its distance above the line when the heights of the vertices change.
class RelativeToVerticesLabelController : public AbstractLabelController {
 public:
  void Init(ISceneReferenceFrame& scene, SceneObject& visibleParts, VertexRenderer& line,
            const RelativeToVerticesLabelDto& position, float metresAboveLine);

 protected:
  float LocalHeight() override;

 private:
  Ref<VertexRenderer> _line;
  RelativeToVerticesLabelDto _positionOnLine;
  float _metresAboveLine = 0;
};

}  // namespace plom
