// Draws the line that the user is editing, with a marker on each vertex. A paler line shows where a new vertex would
// be.
#pragma once

#include "PointerGesture.h"
#include "TemplatePointer.h"

namespace plom {

class TemplateLineRenderer : public Component {
 public:
  Event<int> PointSelectedEvent;  // index of the vertex that the user has pressed
  Ref<LineRenderer> MainLine, PreviewLine;
  Ref<SceneObject> PointsContainer;

  void Init(Ref<TemplatePointer> pointer, PointerGesture& touches, bool isExistingObject);
  void Show(std::vector<Vector3> points, int activePointId);  // in the object's local space; -1: no active vertex
  // Returns the index that a new vertex at the pointer would get. In an existing line, this is where the line's length
  // grows least. In a new line, it is the end, or after the active vertex if the length grows less there than at the
  // end.
  int FindInsertionIndex() const;
  void OnEveryFrame() override;

 private:
  void OnPressed(const PointerEvent& pointerEvent);
  bool _isExistingObject = false;
  int _activePointId = -1;
  std::vector<Vector3> _points;
  Ref<TemplatePointer> _placementPointer;
};

void BuildTemplateLine(SceneObject& root);

}  // namespace plom
