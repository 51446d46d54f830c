// Positions the toasts, which are the children of its scene object. Stacks them at the topmost position where they
// cover nothing on the screen. If there is no such position, they cover maps rather than other images and texts, and
// buttons only as the last choice.
#pragma once

#include <vector>

#include "Component.h"
#include "RectTransform.h"

namespace plom {

// Marks an object on a map that toasts should not cover.
class AvoidedByToasts : public Component {};

class ToastLayout : public Component {
 public:
  // Returns how much of the screen the largest visible graphic covers, such as a panel, menu or form: 0 to 1.
  float LargestPanelScreenRatio() const;

  void OnEndOfFrame() override;

 private:
  void ChoosePosition(const Rectangle& availableArea, float pixelsPerUnit, bool needsNewPosition);

  std::vector<Ref<SceneObject>> _toasts;  // from top to bottom
  Vector2 _stackCorner{0};  // upper left corner of the topmost toast, in canvas units from that of the object
  float _toastWidth = 0;
  Vector2 _availableSize{0};        // pixels
  double _nextPositionCheckAt = 0;  // seconds, as in FrameStartedAt()
};

}  // namespace plom
