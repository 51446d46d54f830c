// Keep a placemark's labels in their places: above what they name, or on the ground while marks stand for objects.
#pragma once

#include "ISceneReferenceFrame.h"
#include "OnSurface.h"

namespace plom {

// On a label below the placemark's container. What is seen of it hangs below the label, or below the ground's root
// while it stands on the ground: it moves with that, however the placemark's heights are measured.
class AbstractLabelController : public Component {
 public:
  void UpdateMovableStrategy(SceneMode mode);
  void UpdateLabelPosition();
  const SceneObject& Look() const { return *_look; }  // its foot at the origin

  void OnFirstFrame() override { UpdateLabelPosition(); }
  void OnDestroyed() override { Destroy(_look); }

 protected:
  void Follow(ISceneReferenceFrame& scene, SceneObject& look);
  // Where it stands above the object: its local height.
  virtual float HeightAtObject() = 0;

 private:
  Ref<ISceneReferenceFrame> _scene;
  Ref<SceneObject> _look;
  bool _isOnGround = false;
};

// Of points and areas.
class RelativeToSurfaceLabelController : public AbstractLabelController {
 public:
  // The altitude is in metres above the frame's surface.
  void Init(ISceneReferenceFrame& scene, SceneObject& look, const HeightReference& frame, float altitude);

 protected:
  float HeightAtObject() override;

 private:
  HeightReference _frame;
  float _altitude = 0, _surfaceLevel = 0;
};

// A place between two vertices of a line.
struct RelativeToVerticesLabelDto {
  std::size_t Start = 0;  // the vertex before it
  float Share = 0;        // of the way to the next one
  Vector3 LabelPosition{0};
};

// Of pipes and lines.
class RelativeToVerticesLabelController : public AbstractLabelController {
 public:
  void Init(ISceneReferenceFrame& scene, SceneObject& look, VertexRenderer& line,
            const RelativeToVerticesLabelDto& place, float metresAboveLine);

 protected:
  float HeightAtObject() override;

 private:
  Ref<VertexRenderer> _line;
  RelativeToVerticesLabelDto _place;
  float _metresAboveLine = 0;
};

}  // namespace plom
