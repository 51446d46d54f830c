// Components that keep a placemark's labels at the right height: above the object, or on the ground in the scene modes
// Projections and ProjectionsOnly.
#pragma once

#include "ISceneReferenceFrame.h"
#include "OnSurface.h"

namespace plom {

// Base class of the label controllers. Normally, the visible parts are a child of the label. In scene modes with labels
// on the ground, they are a child of the terrain's root, so that they move with the terrain even if the placemark has
// an absolute height.
class AbstractLabelController : public Component {
 public:
  // Moves the visible parts onto the ground or above the object, as the scene mode requires.
  void UpdateMovableStrategy(SceneMode mode);
  void UpdateLabelPosition();
  // Returns the parent object of the visible parts. Its position is the foot of the label.
  const SceneObject& VisibleParts() const { return *_visibleParts; }

  void OnFirstFrame() override { UpdateLabelPosition(); }
  void OnDestroyed() override { Destroy(_visibleParts); }

 protected:
  void Initialize(ISceneReferenceFrame& scene, SceneObject& visibleParts);
  // Returns the label's local y in scene modes that show the label above the object.
  virtual float LabelLocalY() = 0;

 private:
  Ref<ISceneReferenceFrame> _scene;
  Ref<SceneObject> _visibleParts;
  bool _isLabelOnGround = false;
};

// Keeps the label of a point or area at its altitude when the surface below it changes.
class RelativeToSurfaceLabelController : public AbstractLabelController {
 public:
  // The altitude is in metres above the surface of heightReference.
  void Init(ISceneReferenceFrame& scene, SceneObject& visibleParts, const HeightReference& heightReference,
            float altitude);

 protected:
  float LabelLocalY() override;

 private:
  HeightReference _heightReference;
  float _altitude = 0, _surfaceHeight = 0;
};

// A position between two vertices of a line.
struct RelativeToVerticesLabelDto {
  std::size_t Start = 0;        // index of the vertex before the position
  float RatioAlongSegment = 0;  // 0 at the vertex Start, 1 at the next one
  Vector3 LabelPosition{0};
};

// Keeps the label of a pipe or line at its distance above the line when the heights of the vertices change.
class RelativeToVerticesLabelController : public AbstractLabelController {
 public:
  void Init(ISceneReferenceFrame& scene, SceneObject& visibleParts, VertexRenderer& lineRenderer,
            const RelativeToVerticesLabelDto& positionOnLine, float metresAboveLine);

 protected:
  float LabelLocalY() override;

 private:
  Ref<VertexRenderer> _lineRenderer;
  RelativeToVerticesLabelDto _positionOnLine;
  float _metresAboveLine = 0;
};

}  // namespace plom
