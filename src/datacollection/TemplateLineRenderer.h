// A line as it is being made: its vertices, one of them active, and where it would go through the pointer.
#pragma once

#include "PointerGesture.h"
#include "TemplatePointer.h"

namespace plom {

class TemplateLineRenderer : public Component {
 public:
  Event<int> PointSelectedEvent;  // a tap on a vertex
  Ref<LineRenderer> MainLine, GhostLine;
  Ref<SceneObject> PointsContainer;

  void Init(Ref<TemplatePointer> pointer, PointerGesture& touches, bool isExistingObject);
  void Show(std::vector<Vector3> points, int activePointId);  // in the line's own frame; -1: none is active
  // Where a vertex at the pointer's place comes among the others: where it makes the line longer by the least. Which
  // way one on record runs, nobody sees; a new one goes on from its end, unless the vertex belongs behind the active
  // one.
  int NextPointId() const;
  void OnEveryFrame() override;

 private:
  void Pressed(const PointerEvent& finger);
  bool _isExistingObject = false;
  int _activePointId = -1;
  std::vector<Vector3> _points;
  Ref<TemplatePointer> _pointer;
};

void BuildTemplateLine(SceneObject& root);

}  // namespace plom
