// A line as it is being made: its vertices, one of them active, and where it would go through the pointer.
#pragma once

#include "PointerGesture.h"
#include "TemplatePointer.h"

namespace plom {

class TemplateLineRenderer : public Component {
 public:
  Event<int> PointSelectedEvent;  // a tap on another vertex than the active one
  Ref<LineRenderer> MainLine, GhostLine;
  Ref<SceneObject> PointsContainer;

  void Init(Ref<TemplatePointer> pointer, PointerGesture& touches);
  void Show(std::vector<Vector3> points, int activePointId);  // in the line's own frame; -1: none is active
  std::optional<int> VertexAt(const Vector2& pixel) const;
  void OnEveryFrame() override;

 private:
  void Pressed(const PointerEvent& finger);
  int _activePointId = -1;
  std::vector<Vector3> _points;
  Ref<TemplatePointer> _pointer;
};

void BuildTemplateLine(SceneObject& root);

}  // namespace plom
