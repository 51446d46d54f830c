// Stacks an object's children, the toasts, where they cover as little as possible. It checks everything on the screen,
// and chooses the topmost free position. If there is none, it covers maps rather than other displays, and buttons only
// as the last choice.
#pragma once

#include <vector>

#include "Component.h"
#include "RectTransform.h"

namespace plom {

// Marks an object on a map that toasts should not cover.
class AvoidedByToasts : public Component {};

class ToastLayout : public Component {
 public:
  // Returns the ratio of the screen that its largest graphic covers, such as a panel, menu or form: 0 to 1.
  float LargestPanelRatio() const;

  void OnEndOfFrame() override;

 private:
  void ChoosePosition(const Rectangle& availableArea, float scale, bool needsNewPosition);

  std::vector<Ref<SceneObject>> _toasts;  // from top to bottom
  Vector2 _stackCorner{0};                // upper left, relative to that of the object, in canvas units
  float _toastWidth = 0;
  Vector2 _availableSize{0};  // pixels
  double _nextCheckAt = 0;    // in FrameSeconds()
};

}  // namespace plom
