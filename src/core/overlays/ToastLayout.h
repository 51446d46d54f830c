// Positions the toasts, which are the children of its scene object. Stacks them, as wide as possible, at the topmost
// position where they cover nothing on the screen. If there is no such position, they cover maps rather than other
// images and texts, and buttons only as the last choice.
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
  // Ignores the toasts, and full-screen graphics that take no touches.
  float ScreenRatioOfLargestPanel() const;

  void OnEndOfFrame() override;

 private:
  void ChoosePosition(const Rectangle& availableArea, float pixelsPerUnit, bool needsNewPosition);

  std::vector<Ref<SceneObject>> _toasts;  // from top to bottom
  Vector2 _stackCorner{0};  // canvas units from the object's upper left corner to that of the topmost toast
  float _toastWidth = 0;
  Vector2 _availableAreaSize{0};    // pixels
  double _nextPositionCheckAt = 0;  // seconds, as in FrameStartedAt()
};

}  // namespace plom
